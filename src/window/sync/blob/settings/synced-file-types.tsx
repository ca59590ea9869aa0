import { AudioLines, FileText, Image } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Icon, type IconShape, Switch } from '#core/ui/index.ts'
import type { SyncTypeToggles } from '#shared/sync/index.ts'
import screen from '../../screens/screens.module.css'
import styles from './settings.module.css'
import { legacySyncUiController } from './sync-settings-facade.ts'

const KINDS: readonly [keyof SyncTypeToggles, IconShape, label: string, description: string][] = [
  ['images', Image, 'Sync images', 'bmp, png, jpg, jpeg, gif, svg, webp'],
  ['audio', AudioLines, 'Sync audio', 'mp3, wav, m4a, ogg, oga, opus, flac, webm, 3gp'],
  ['pdf', FileText, 'Sync PDFs', 'pdf'],
]

/** Which attachments are synced besides the notes. */
export function SyncedFileTypes() {
  const [toggles, setToggles] = useState<SyncTypeToggles | null>(null)
  useEffect(() => {
    // Without them there is nothing to choose.
    legacySyncUiController.getTypeToggles().then(setToggles, () => {})
  }, [])
  if (!toggles) return null

  async function toggle(kind: keyof SyncTypeToggles) {
    const wanted = !toggles![kind]
    const show = (value: boolean) => setToggles((shown) => ({ ...shown!, [kind]: value }))
    // Shown before it is stored, so that a second press switches it back.
    show(wanted)
    const answer = await legacySyncUiController.setTypeToggles({ [kind]: wanted }).catch(() => null)
    if (!answer?.ok) show(!wanted)
  }

  return (
    <section className={screen.group}>
      <h3>Synced file types</h3>
      <p className={screen.about}>Markdown notes are always synced. Toggle which attachments to include.</p>
      <div className={styles.toggles}>
        {KINDS.map(([kind, icon, label, description]) => (
          <FileTypeToggleRow
            key={kind}
            icon={icon}
            label={label}
            description={description}
            checked={toggles[kind]}
            onChange={() => void toggle(kind)}
          />
        ))}
      </div>
    </section>
  )
}

interface FileTypeToggleRowProps {
  icon: IconShape
  label: string
  description: string
  checked: boolean
  onChange(): void
}

const FileTypeToggleRow = ({ icon, label, description, checked, onChange }: FileTypeToggleRowProps) => (
  <label className="row tall">
    <Icon of={icon} />
    <span className="cut">
      {label}
      <small className="cut">{description}</small>
    </span>
    <Switch label={label} checked={checked} onChange={onChange} />
  </label>
)
