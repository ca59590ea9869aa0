import { taskBox } from '#shared/markdown/index.ts'

export interface TaskProgress {
  checked: number
  total: number
}

// Blanks, but no line breaks: from each of many empty lines the search would run to the last one.
const taskWith = (symbol: string) => new RegExp(String.raw`^[\t\p{Zs}>]*- ${taskBox(symbol)}`, 'gmu')
const DONE = taskWith('[xX]')
const OPEN = taskWith('[ /]')

/** Counts the checkboxes in a note's text. Tasks in progress are still to be done. Returns null if there are none. */
export function taskProgressOf(text: string): TaskProgress | null {
  const checked = text.match(DONE)?.length ?? 0
  const total = checked + (text.match(OPEN)?.length ?? 0)
  return total ? { checked, total } : null
}
