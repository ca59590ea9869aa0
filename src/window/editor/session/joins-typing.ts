import type { ChangeDesc, ChangeSet } from '@codemirror/state'
import { changesBetween } from '#shared/notes/index.ts'

const countLines = (text: string) => text.split('\n').length

/** Whether the changes wrote or deleted something in these lines of the new text. New lines around them don't count. */
function hasChanged(changes: ChangeDesc, start: number, end: number): boolean {
  let isFound = false
  changes.iterChangedRanges((oldFrom, oldTo, from, to) => {
    isFound ||= oldFrom < oldTo ? from <= end && to >= start : from < end && to > start
  })
  return isFound
}

/**
 * Whether the text that another program has made of the old one can be merged with what the user has typed meanwhile.
 * The program may add lines. It may replace a line in which nobody types, unless Yorv has changed this line since the
 * program last wrote the note (`own`): the program may not have read that yet. A text that lacks lines, or its end, may
 * still be on its way to the disk.
 */
export function joinsTyping(old: string, theirs: string, typed: ChangeSet, own: ChangeDesc): boolean {
  return changesBetween(old, theirs).every(({ from, to, insert }) => {
    const start = old.slice(0, from).lastIndexOf('\n') + 1
    const nextEnd = old.indexOf('\n', to)
    const end = nextEnd < 0 ? old.length : nextEnd
    const isBehindLine = from === end && insert.startsWith('\n')
    const isBeforeLine = (from === start || from === old.length) && insert.endsWith('\n')
    if (from === to && (isBehindLine || isBeforeLine)) return true
    return (
      to < old.length &&
      !typed.touchesRange(start, end) &&
      countLines(old.slice(from, to)) <= countLines(insert) &&
      !hasChanged(own, start, end)
    )
  })
}
