import { Row } from '#core/ui/index.ts'
import type { DigestLoopItem } from '#shared/channels/digest.ts'
import styles from './report.module.css'

interface ForgottenLoopsListProps {
  loops: readonly DigestLoopItem[]
  onOpenNote(path: string): void
}

export function ForgottenLoopsList({ loops, onOpenNote }: ForgottenLoopsListProps) {
  if (!loops.length) return <p className={styles.none}>No forgotten loops - you're on top of things</p>
  const captures = loops.filter(({ type }) => type === 'stale_capture')
  const todos = loops.filter(({ type }) => type === 'unchecked_todo')
  return (
    <div className={styles.pair}>
      {captures.length > 0 && (
        <div>
          <h4>Stale Captures</h4>
          {captures.map(({ notePath, noteTitle, daysOld }) => (
            <button key={notePath} type="button" className="row" onClick={() => onOpenNote(notePath)}>
              <span className="cut">{noteTitle}</span>
              <span className="number">{daysOld}d ago</span>
            </button>
          ))}
        </div>
      )}
      {todos.length > 0 && (
        <div>
          <h4>Open Todos</h4>
          {todos.map(({ notePath, noteTitle, detail, daysOld }, place) => (
            <Row
              // A note can contain the same task twice, so its place is part of the key.
              key={`${place} ${notePath}`}
              note={`${noteTitle} - ${daysOld}d open`}
              onClick={() => onOpenNote(notePath)}
            >
              {detail}
            </Row>
          ))}
        </div>
      )}
    </div>
  )
}
