import type { ConnectionItem } from '#shared/channels/digest.ts'
import styles from './report.module.css'

interface ConnectionSuggestionsListProps {
  items: readonly ConnectionItem[]
  onOpenNote(path: string): void
}

export function ConnectionSuggestionsList({ items, onOpenNote }: ConnectionSuggestionsListProps) {
  const orphans = items.filter((item) => item.type === 'orphan')
  const links = items.filter((item) => item.type === 'suggested_link')
  return (
    <>
      {orphans.length > 0 && (
        <>
          <h4>Orphan Notes (no links, no tags)</h4>
          <div className={styles.chips}>
            {orphans.map(({ notePath, noteTitle }) => (
              <button key={notePath} type="button" className="chip" onClick={() => onOpenNote(notePath)}>
                <span className="cut">{noteTitle}</span>
              </button>
            ))}
          </div>
        </>
      )}
      {links.length > 0 && (
        <>
          <h4>Potential Connections</h4>
          {links.map(({ notePath, noteTitle, relatedPath, relatedTitle, sharedTags }) => (
            <p key={`${notePath}\n${relatedPath}`} className={styles.relation}>
              <button type="button" className="cut" onClick={() => onOpenNote(notePath)}>
                {noteTitle}
              </button>
              <span>might relate to</span>
              <button type="button" className="cut" onClick={() => onOpenNote(relatedPath)}>
                {relatedTitle}
              </button>
              {sharedTags.length > 0 && <span className="end cut">via {sharedTags.join(', ')}</span>}
            </p>
          ))}
        </>
      )}
    </>
  )
}
