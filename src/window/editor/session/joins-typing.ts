import type { ChangeDesc, ChangeSet } from '@codemirror/state'
import { changedWords, changesBetween, type TextChange } from '#shared/notes/index.ts'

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
 * The program may add lines. It may replace lines or words where nobody types, unless Yorv has changed them since the
 * program last wrote the note (`own`): the program may not have read that yet. A text that lacks lines, or its end, may
 * still be on its way to the disk.
 */
export function joinsTyping(old: string, theirs: string, typed: ChangeSet, own: ChangeDesc): boolean {
  const ownPlaces = own.invertedDesc
  const isFree = ({ from, to }: TextChange) => !typed.touchesRange(from, to) && !ownPlaces.touchesRange(from, to)
  return changesBetween(old, theirs).every((change) => {
    const { from, to, insert } = change
    const start = old.slice(0, from).lastIndexOf('\n') + 1
    const nextEnd = old.indexOf('\n', to)
    const end = nextEnd < 0 ? old.length : nextEnd
    const isBehindLine = from === end && insert.startsWith('\n')
    const isBeforeLine = (from === start || from === old.length) && insert.endsWith('\n')
    if (from === to && (isBehindLine || isBeforeLine)) return true
    if (to < old.length && changedWords(old, change)?.every(isFree)) return true
    return (
      to < old.length &&
      !typed.touchesRange(start, end) &&
      countLines(old.slice(from, to)) <= countLines(insert) &&
      !hasChanged(own, start, end)
    )
  })
}
