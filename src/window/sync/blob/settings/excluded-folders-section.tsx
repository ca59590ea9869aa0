import { Folder } from 'lucide-react'
import { useState } from 'react'
import { Button, TextField } from '#core/ui/index.ts'
import screen from '../../screens/screens.module.css'
import { FoldingSection } from './folding-section.tsx'
import styles from './settings.module.css'
import { legacySyncUiController } from './sync-settings-facade.ts'

/** Folders that stay on this device. */
export function ExcludedFoldersSection() {
  const [isOpen, setOpen] = useState(false)
  const [folders, setFolders] = useState<string[] | null>(null)
  const [typed, setTyped] = useState('')
  const name = typed.trim()

  function toggle(opens: boolean) {
    setOpen(opens)
    // A failure is made up for at the next opening.
    if (opens && !folders) legacySyncUiController.getExcludedFolders().then(setFolders, () => {})
  }

  async function change(action: 'add' | 'remove', edit: (known: string[]) => string[]): Promise<boolean> {
    const saved = await legacySyncUiController.setExcludedFolders(edit, { action }).catch(() => null)
    if (saved?.ok) setFolders(saved.folders)
    return saved?.ok ?? false
  }
  async function add() {
    if (!name || folders?.includes(name)) return
    // The next name may be typed while this one is saved.
    setTyped('')
    const isSaved = await change('add', (known) => (known.includes(name) ? known : [...known, name]))
    if (!isSaved) setTyped((next) => next || name)
  }

  return (
    <FoldingSection
      icon={Folder}
      title="Excluded Folders"
      fact={folders?.length || undefined}
      isOpen={isOpen}
      onToggle={toggle}
    >
      <p className={screen.about}>
        Folders listed here are skipped during sync. Hidden folders (names starting with "."), .git and node_modules are
        always excluded.
      </p>
      {folders && folders.length > 0 && (
        <ul className={styles.rows}>
          {folders.map((folder) => (
            <li key={folder}>
              <span className="cut">{folder}</span>
              <Button
                kind="plain"
                aria-label={`Remove ${folder}`}
                onClick={() => void change('remove', (known) => known.filter((other) => other !== folder))}
              >
                Remove
              </Button>
            </li>
          ))}
        </ul>
      )}
      <form
        className={screen.inline}
        onSubmit={(event) => {
          event.preventDefault()
          void add()
        }}
      >
        <TextField label="Folder name" placeholder="Folder name (e.g. Templates)" value={typed} onChange={setTyped} />
        <Button type="submit" disabled={!name}>
          Add
        </Button>
      </form>
    </FoldingSection>
  )
}
