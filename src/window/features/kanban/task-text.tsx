import { relativeDayLabel } from '#core/tasks/index.ts'
import { parseTaskLine } from '#shared/markdown/index.ts'
import styles from './kanban.module.css'

/** Returns the text of a task without the dates and marks at its end. */
export const taskTitle = (text: string): string => parseTaskLine(`- [ ] ${text}`)?.description || text

/** Shows a task's words on a card, and its date and priority less prominently. */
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
