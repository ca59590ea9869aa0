import { BadgeCheck, MessagesSquare, Sparkles, TrendingUp, Users, Wrench, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { shellController } from '#core/platform/index.ts'
import { RELEASE_NOTES, type ReleaseNoteType } from '#core/release-notes.ts'
import { Button, Icon, IconButton, Modal, Segments, type IconShape } from '#core/ui/index.ts'
import { PRODUCT_LINKS } from '#shared/product-links.ts'
import { markWhatsNewSeen } from './whats-new.ts'
import '../message-card.css'

const KINDS: readonly { type: ReleaseNoteType; label: string; icon: IconShape }[] = [
  { type: 'new', label: 'New', icon: Sparkles },
  { type: 'improved', label: 'Improved', icon: TrendingUp },
  { type: 'fixed', label: 'Fixed', icon: Wrench },
]

export default function WhatsNewModal({ onClose }: { onClose(): void }) {
  useEffect(() => markWhatsNewSeen, [])
  const newest = RELEASE_NOTES.at(0)
  const count = (type: ReleaseNoteType) => newest?.items.filter((item) => item.type === type).length ?? 0
  const kinds = KINDS.filter(({ type }) => count(type))
  const [chosen, choose] = useState<ReleaseNoteType>(kinds[0]?.type ?? 'new')
  if (!newest) return null
  const { reddit, discord } = PRODUCT_LINKS
  const icon = KINDS.find(({ type }) => type === chosen)!.icon
  return (
    <Modal priority="priority" label="What's New" className="message-card whats-new" onClose={onClose}>
      <header>
        <Icon of={BadgeCheck} className="accented" />
        <div>
          <h2>What's New</h2>
          <p className="number">
            v{newest.version} - {newest.date}
          </p>
        </div>
        <IconButton icon={X} label="Close" onClick={onClose} />
      </header>
      {kinds.length > 0 && (
        <Segments<ReleaseNoteType>
          label="Kind of change"
          value={chosen}
          choices={kinds.map(({ type, label }) => ({ value: type, label: `${label} ${count(type)}` }))}
          onChange={choose}
        />
      )}
      <ul>
        {newest.items
          .filter(({ type }) => type === chosen)
          .map(({ text }) => (
            <li key={text}>
              <Icon of={icon} />
              {text}
            </li>
          ))}
      </ul>
      <footer>
        {(reddit || discord) && (
          <div className="community">
            <div>
              <b>Join the community</b>
              <p>Share feedback, request features, and follow the roadmap.</p>
            </div>
            {reddit && <IconButton icon={Users} label="Reddit" onClick={() => shellController.openExternal(reddit)} />}
            {discord && (
              <IconButton icon={MessagesSquare} label="Discord" onClick={() => shellController.openExternal(discord)} />
            )}
          </div>
        )}
        <Button kind="main" onClick={onClose}>
          Got it
        </Button>
      </footer>
    </Modal>
  )
}
