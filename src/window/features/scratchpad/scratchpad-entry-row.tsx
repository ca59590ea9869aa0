import { FileOutput, Trash2 } from 'lucide-react'
import { formatRelativeTime, useClock } from '#core/lib/index.ts'
import { type ScratchpadEntry } from './scratchpad-repository.ts'
import { IconButton } from '#core/ui/index.ts'
import styles from './scratchpad.module.css'

export interface ScratchpadEntryRowProps {
  entry: ScratchpadEntry
  onPromote(): void
  onDelete(): void
}

export function ScratchpadEntryRow({ entry, onPromote, onDelete }: ScratchpadEntryRowProps) {
  const age = useClock(() => formatRelativeTime(entry.created_at))
  return (
    <li className={`${styles.entry} near-here`}>
      <p dir="auto">{entry.content}</p>
      <footer>
        <time dateTime={new Date(entry.created_at).toISOString()}>{age}</time>
        {entry.promoted_to && <span>promoted</span>}
        <span className="end near">
          {!entry.promoted_to && <IconButton small icon={FileOutput} label="Promote to note" onClick={onPromote} />}
          <IconButton small icon={Trash2} label="Delete entry" onClick={onDelete} />
        </span>
      </footer>
    </li>
  )
}
