import { fenceWalker, normalizeTaskText, parseTaskLine } from '#shared/markdown/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'

/** The same for every line that says the same task; null for a text that is none. */
export function identityOfTaskText(text: string): string | null {
  const parsed = parseTaskLine(`- [ ] ${text}`)
  return parsed && normalizeTaskText(parsed.description)
}

/** The number closest to the wanted one, the smaller of two as close. */
export function nearest(numbers: readonly number[], wanted: number): number | undefined {
  let best: number | undefined
  for (const number of numbers) {
    if (best === undefined || Math.abs(number - wanted) < Math.abs(best - wanted)) best = number
  }
  return best
}

/** Finds a task in a note that may have changed since the task was indexed; -1 when it has gone. */
export function locateTaskLine(
  lines: readonly string[],
  task: Pick<ActionItem, 'text' | 'line_number' | 'task_id'>,
): number {
  const wanted = identityOfTaskText(task.text)
  const isTask = (line: string | undefined) => {
    const parsed = line === undefined ? null : parseTaskLine(line)
    return parsed !== null && normalizeTaskText(parsed.description) === wanted
  }
  const recorded = (task.line_number ?? 0) - 1
  if (wanted !== null) {
    if (isTask(lines[recorded])) return recorded
    const found = nearest(
      lines.flatMap((line, index) => (isTask(line) ? [index] : [])),
      recorded,
    )
    if (found !== undefined) return found
  }
  return task.task_id ? lines.findIndex((line) => line.includes(`@task:${task.task_id}`)) : -1
}

/** What stands in a line's place: several lines, or none at all. Null gives the edit up. */
export type LineEdit = (line: string) => string[] | null

const lineEndOf = (text: string) => (text.includes('\r\n') ? '\r\n' : '\n')
export const linesOf = (text: string): string[] => text.split(/\r?\n/)

export function replaceLine(text: string, index: number, edit: LineEdit): string | null {
  const lines = linesOf(text)
  const edited = index in lines ? edit(lines[index]!) : null
  return edited && lines.toSpliced(index, 1, ...edited).join(lineEndOf(text))
}

export function replaceTaskLine(
  text: string,
  task: ActionItem,
  edit: LineEdit,
): { content: string; index: number } | null {
  const index = locateTaskLine(linesOf(text), task)
  const content = replaceLine(text, index, edit)
  return content === null ? null : { content, index }
}

const HEADING = /^(#{1,6})\s+(.*?)\s*$/
const LIST_ITEM = /^\s*(?:[-*+]|\d+[.)])\s/

/** Behind the last list item below the heading, which is added when the note has none. */
export function insertTaskUnderHeading(
  text: string,
  task: string,
  heading = 'Tasks',
): { content: string; index: number } {
  const lines = linesOf(text)
  const isCode = fenceWalker()
  const prose = lines.map((line) => (isCode(line) ? '' : line))
  const headings = prose.map((line) => HEADING.exec(line))
  const at = headings.findIndex((found) => found?.[2]?.toLowerCase() === heading.toLowerCase())
  let index: number
  if (at < 0) {
    while (lines.length && !lines.at(-1)!.trim()) lines.pop()
    if (lines.length) lines.push('')
    index = lines.push(`## ${heading}`)
    lines.push(task, '')
  } else {
    const level = headings[at]![1]!.length
    const next = headings.findIndex((found, line) => line > at && found !== null && found[1]!.length <= level)
    const end = next < 0 ? lines.length : next
    const lastItem = prose.findLastIndex((line, number) => number > at && number < end && LIST_ITEM.test(line))
    index = Math.max(at, lastItem) + 1
    lines.splice(index, 0, task)
  }
  return { content: lines.join(lineEndOf(text)), index }
}
