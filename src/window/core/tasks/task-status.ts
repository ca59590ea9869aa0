import { formatTaskLine, parseTaskLine, taskStatusOf, type TaskStatusType } from '#shared/markdown/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { nextTaskRecurrence } from './repeat-text.ts'

/**
 * What stands in the place of a task line once its checkbox has another symbol: done and cancelled tasks get their date,
 * and a repeating one leaves its next occurrence above. `noteDay` is the day of a daily note, which plans the tasks in it
 * that have no date. Null when the line is no task.
 */
export function setTaskLineStatus(
  line: string,
  symbol: string,
  today = todayDateString(),
  noteDay: string | null = null,
): string[] | null {
  const parsed = parseTaskLine(line)
  if (!parsed) return null
  if (parsed.symbol === symbol) return [line]
  const { fields } = parsed
  const [before, after] = [taskStatusOf(parsed.symbol), taskStatusOf(symbol)]
  const dateOf = (type: TaskStatusType, known: string | null) => {
    if (after !== type) return null
    return before === type ? known : today
  }
  const changed = { ...fields, done: dateOf('DONE', fields.done), cancelled: dateOf('CANCELLED', fields.cancelled) }
  const lines = [formatTaskLine({ ...parsed, symbol, fields: changed })]
  if (after !== 'DONE' || before === 'DONE') return lines

  const planned = fields.due || fields.scheduled || fields.start ? fields : { ...fields, scheduled: noteDay }
  const next = fields.recurrence && nextTaskRecurrence(fields.recurrence, planned, today)
  // If the rule can't be read, there is no next occurrence, and deleting the line would lose the task.
  if (fields.onCompletion === 'delete' && (next || !fields.recurrence)) lines.pop()
  if (next) {
    const ahead = { ...fields, ...next, id: null, dependsOn: [], created: null, done: null, cancelled: null }
    lines.unshift(formatTaskLine({ ...parsed, symbol: ' ', blockLink: '', fields: ahead }))
  }
  return lines
}

/** Opens a finished or cancelled task, and finishes any other one. */
export function toggleTaskLine(line: string, today?: string, noteDay?: string | null): string[] | null {
  const parsed = parseTaskLine(line)
  if (!parsed) return null
  const type = taskStatusOf(parsed.symbol)
  return setTaskLineStatus(line, type === 'DONE' || type === 'CANCELLED' ? ' ' : 'x', today, noteDay)
}
