import type { RediscoveryItem } from '#shared/channels/digest.ts'
import { formatShortDate } from './date-span.ts'
import styles from './report.module.css'

const MOST_REVIVED = 5

interface RevivedNotesListProps {
  items: readonly RediscoveryItem[]
  onOpenNote(path: string): void
}

export function RevivedNotesList({ items, onOpenNote }: RevivedNotesListProps) {
  const revived = items.filter(({ type }) => type === 'revived').slice(0, MOST_REVIVED)
  const lastMonth = items.filter(({ type }) => type === 'this_week_last_month')
  return (
    <div className={styles.pair}>
      {revived.length > 0 && (
        <div>
          <h4>Revived This Week</h4>
          {revived.map(({ notePath, noteTitle }) => (
            <button key={notePath} type="button" className="row" onClick={() => onOpenNote(notePath)}>
              <span className="cut">{noteTitle}</span>
            </button>
          ))}
        </div>
      )}
      {lastMonth.length > 0 && (
        <div>
          <h4>This Week Last Month</h4>
          {lastMonth.map(({ notePath, noteTitle, lastModified }) => (
            <button key={notePath} type="button" className="row" onClick={() => onOpenNote(notePath)}>
              <span className="cut">{noteTitle}</span>
              <span className="number">{formatShortDate(lastModified)}</span>
            </button>
          ))}
        </div>
      )}
    </div>
  )
}
