import { relativeDayLabel } from '#core/tasks/index.ts'
import { useTimeText } from '#features/tasks/index.ts'
import { parseTaskLine, parseTimeRangePrefix } from '#shared/markdown/index.ts'
import styles from './kanban.module.css'

function readCard(text: string) {
  // Behind a box, any words are a task.
  const { description, fields } = parseTaskLine(`- [ ] ${text}`)!
  const { time, rest } = parseTimeRangePrefix(description)
  return { title: rest || description || text, time, fields }
}

/** Returns the text of a task without its time, and without the dates and marks at its end. */
export const taskTitle = (text: string): string => readCard(text).title

/** Shows a task's words on a card, and its date, time and priority less prominently. */
export function TaskText({ text, isDone = false }: { text: string; isDone?: boolean }) {
  const card = readCard(text)
  const { due, scheduled, priority } = card.fields
  const time = useTimeText(card)
  const facts = isDone ? [] : [relativeDayLabel(due ?? scheduled, !due), time, priority].filter(Boolean)
  return (
    <>
      {card.title}
      {facts.length > 0 && <small className={styles.facts}>{facts.join(' · ')}</small>}
    </>
  )
}
