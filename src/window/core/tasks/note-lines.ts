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

type Locatable = Pick<ActionItem, 'text' | 'line_number' | 'task_id'>

function identityOfLine(line: string): string | null {
  const parsed = parseTaskLine(line)
  return parsed && normalizeTaskText(parsed.description)
}

/**
 * Finds tasks in a note that may have changed since they were indexed. Those that have gone are left out, and no two get
 * the same line.
 */
function locateTaskLines<Task extends Locatable>(lines: readonly string[], tasks: Iterable<Task>): Map<Task, number> {
  const found = new Map<Task, number>()
  const taken = new Set<number>()
  const take = (task: Task, index: number) => {
    found.set(task, index)
    taken.add(index)
  }
  const moved: { task: Task; wanted: string | null; recorded: number }[] = []
  for (const task of tasks) {
    const wanted = identityOfTaskText(task.text)
    const recorded = (task.line_number ?? 0) - 1
    const line = taken.has(recorded) ? undefined : lines[recorded]
    if (wanted !== null && line !== undefined && identityOfLine(line) === wanted) take(task, recorded)
    else moved.push({ task, wanted, recorded })
  }
  if (!moved.length) return found

  const places = new Map<string | null, number[]>(moved.map(({ wanted }) => [wanted, []]))
  places.delete(null)
  for (const [index, line] of lines.entries()) if (!taken.has(index)) places.get(identityOfLine(line))?.push(index)
  for (const { task, wanted, recorded } of moved) {
    const free = places.get(wanted)?.filter((index) => !taken.has(index)) ?? []
    const index = nearest(free, recorded) ?? lines.findIndex((line) => line.includes(`@task:${task.task_id}`))
    if (index >= 0 && !taken.has(index)) take(task, index)
  }
  return found
}

/** What stands in a line's place: several lines, or none at all. Null gives the edit up. */
export type LineEdit = (line: string) => string[] | null

export function replaceLine(text: string, index: number, edit: LineEdit): string | null {
  const lines = text.split('\n')
  const edited = index in lines ? edit(lines[index]!) : null
  return edited && lines.toSpliced(index, 1, ...edited).join('\n')
}

/** All edits at once; null when none of the tasks is there any more. */
export function replaceTaskLines(text: string, edits: ReadonlyMap<ActionItem, LineEdit>): string | null {
  const lines = text.split('\n')
  const replaced = new Map<number, string[]>()
  for (const [task, index] of locateTaskLines(lines, edits.keys())) {
    const edited = edits.get(task)!(lines[index]!)
    if (edited) replaced.set(index, edited)
  }
  return replaced.size ? lines.flatMap((line, index) => replaced.get(index) ?? [line]).join('\n') : null
}

const HEADING = /^(#{1,6})\s(.*)$/s
const LIST_ITEM = /^\s*(?:[-*+]|\d+[.)])\s/

/** Behind the last list item below the heading, which is added when the note has none. */
export function insertTaskUnderHeading(
  text: string,
  task: string,
  heading = 'Tasks',
): { content: string; index: number } {
  const lines = text.split('\n')
  const isCode = fenceWalker()
  const prose = lines.map((line) => (isCode(line) ? '' : line))
  const headings = prose.map((line) => HEADING.exec(line))
  const at = headings.findIndex((found) => found?.[2]?.trim().toLowerCase() === heading.toLowerCase())
  let index: number
  if (at < 0) {
    // What follows the last line end is no line yet.
    if (lines.at(-1) === '') lines.pop()
    if (lines.at(-1)?.trim()) lines.push('')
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
  return { content: lines.join('\n'), index }
}
