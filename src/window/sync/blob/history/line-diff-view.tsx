import { useMemo } from 'react'
import { collapseUnchangedLines, diffLines, type DiffRow } from './line-diff.ts'
import styles from './line-diff-view.module.css'

interface LineDiffViewProps {
  before: string
  after: string
  beforeLabel: string
  afterLabel: string
  className?: string
}

/** Two texts, compared line by line. */
export function LineDiffView({ before, after, beforeLabel, afterLabel, className = '' }: LineDiffViewProps) {
  const { rows, additions, removals } = useMemo(() => {
    const diff = diffLines(before, after)
    return { ...diff, rows: collapseUnchangedLines(diff.rows) }
  }, [before, after])
  const summary = `${additions} additions and ${removals} removals`
  return (
    <section className={`${styles.diff} ${className}`}>
      <header>
        <span className={`${styles.label} ${styles.removed}`}>{beforeLabel}</span>
        to
        <span className={`${styles.label} ${styles.added}`}>{afterLabel}</span>
        <span className={styles.counts}>
          <b className={styles.plus}>+{additions}</b> <b className={styles.minus}>-{removals}</b>
        </span>
      </header>
      <div
        className={styles.rows}
        role="region"
        tabIndex={0}
        aria-label={`${beforeLabel} compared with ${afterLabel}: ${summary}`}
      >
        {rows.length === 0 && <p className={styles.fold}>No content changes.</p>}
        {rows.map((row, index) => (
          <DiffLine key={index} row={row} />
        ))}
      </div>
    </section>
  )
}

const SIGNS = { equal: ' ', insert: '+', delete: '-' }

function DiffLine({ row: { operation, content, oldLine, newLine, omitted } }: { row: DiffRow }) {
  if (omitted)
    return (
      <p className={styles.fold}>
        {omitted} unchanged line{omitted === 1 ? '' : 's'} hidden
      </p>
    )
  return (
    <div className={styles.row} data-diff-operation={operation}>
      <span className={styles.number}>{oldLine}</span>
      <span className={styles.number}>{newLine}</span>
      <span className={styles.sign}>{SIGNS[operation]}</span>
      <span className={styles.content}>{content || ' '}</span>
    </div>
  )
}
