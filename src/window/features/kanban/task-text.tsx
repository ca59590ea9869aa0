import { relativeDayLabel } from '#core/tasks/index.ts'
import { parseTaskLine } from '#shared/markdown/index.ts'
import styles from './kanban.module.css'

/** The text of a task without the dates and marks that stand at its end in the note. */
export const taskTitle = (text: string): string => parseTaskLine(`- [ ] ${text}`)?.description || text

/** A task on a card: its words, and quietly when it is due and how much it matters. */
export function TaskText({ text, isDone = false }: { text: string; isDone?: boolean }) {
  const { due = null, priority = null } = parseTaskLine(`- [ ] ${text}`)?.fields ?? {}
  const facts = isDone ? [] : [relativeDayLabel(due), priority].filter(Boolean)
  return (
    <>
      {taskTitle(text)}
      {facts.length > 0 && <small className={styles.facts}>{facts.join(' · ')}</small>}
    </>
  )
}
