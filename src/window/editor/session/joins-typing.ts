import type { ChangeDesc } from '@codemirror/state'
import { addsLines, areApart, wordChangesBetween, type TextChange, type WordChange } from '#shared/notes/index.ts'

/** Whether Yorv has written in these words, or deleted something there. New words beside them don't count. */
function isOwnPlace(own: ChangeDesc, { widest }: WordChange): boolean {
  let isFound = false
  own.iterChangedRanges((oldFrom, oldTo, from, to) => {
    isFound ||= oldFrom < oldTo ? from <= widest.to && to >= widest.from : from < widest.to && to > widest.from
  })
  return isFound
}

/**
 * Returns what another program has changed in the old text. The program may add lines, and change or delete other words
 * and lines, unless Yorv has changed them since the program last wrote the note (`own`): then it may not have read that
 * yet, and this returns null. A text that lacks its end may still be on its way to the disk.
 */
function changesOf(old: string, theirs: string, own: ChangeDesc): WordChange[] | null {
  const changes = wordChangesBetween(old, theirs)
  const isKnown = (change: WordChange) => addsLines(old, change) || (!change.lacksEnd && !isOwnPlace(own, change))
  return changes.every(isKnown) ? changes : null
}

/** Whether the text of another program can be merged with what the user has typed meanwhile. */
export function joinsTyping(old: string, theirs: string, typed: readonly TextChange[], own: ChangeDesc): boolean {
  const changes = changesOf(old, theirs, own)
  return changes !== null && areApart(old, typed, changes)
}

/** If that is impossible, returns the changes in lines where nobody types. */
export function changesElsewhere(
  old: string,
  theirs: string,
  typed: readonly TextChange[],
  own: ChangeDesc,
): WordChange[] {
  const isElsewhere = ({ from, to }: TextChange) => {
    const start = old.slice(0, from).lastIndexOf('\n') + 1
    const end = to + old.slice(to).search(/\n|$/)
    return typed.every((mine) => mine.to < start || mine.from > end)
  }
  return (changesOf(old, theirs, own) ?? []).filter(
    (change) => isElsewhere(change) || (addsLines(old, change) && areApart(old, typed, [change])),
  )
}
