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
 * Whether the text that another program has made of the old one can be merged with what the user has typed meanwhile.
 * The program may add lines. It may change or delete other words and lines, unless Yorv has changed them since the
 * program last wrote the note (`own`): the program may not have read that yet. A text that lacks its end may still be on
 * its way to the disk.
 */
export function joinsTyping(old: string, theirs: string, typed: readonly TextChange[], own: ChangeDesc): boolean {
  const changes = wordChangesBetween(old, theirs)
  const areKnown = changes.every((change) => addsLines(old, change) || (!change.lacksEnd && !isOwnPlace(own, change)))
  return areKnown && areApart(old, typed, changes)
}
