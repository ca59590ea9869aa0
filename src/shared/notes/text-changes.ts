/** Replaces what lies between two places of a text. */
export interface TextChange {
  from: number
  to: number
  insert: string
}

/** The one change that turns a text into another, so that the cursor and the view stay where they are. */
export function changeBetween(old: string, next: string): TextChange {
  const shorter = Math.min(old.length, next.length)
  let start = 0
  while (start < shorter && old[start] === next[start]) start++
  let same = 0
  while (same < shorter - start && old[old.length - 1 - same] === next[next.length - 1 - same]) same++
  return { from: start, to: old.length - same, insert: next.slice(start, next.length - same) }
}

/** Returns the start of each part that occurs only once in the text. Other parts have null. */
function singleParts(text: string, separator: RegExp): Map<string, number | null> {
  const starts = new Map<string, number | null>()
  let start = 0
  for (const part of text.split(separator)) {
    starts.set(part, starts.has(part) ? null : start)
    start += part.length + 1
  }
  return starts
}

/** Returns what stands between the parts that occur once in both texts. The separator is a single character. */
function changesApart(old: string, next: string, separator: RegExp): TextChange[] {
  const nextStarts = singleParts(next, separator)
  const changes: TextChange[] = []
  let oldFrom = 0
  let nextFrom = 0
  const compareUpTo = (oldTo: number, nextTo: number) => {
    const insert = next.slice(nextFrom, nextTo)
    if (old.slice(oldFrom, oldTo) !== insert) changes.push({ from: oldFrom, to: oldTo, insert })
  }
  for (const [part, start] of singleParts(old, separator)) {
    const nextStart = nextStarts.get(part) ?? -1
    if (start === null || nextStart < nextFrom || !part.trim()) continue
    compareUpTo(start, nextStart)
    oldFrom = start + part.length
    nextFrom = nextStart + part.length
  }
  compareUpTo(old.length, next.length)
  return changes
}

/** Leaves out what is the same at both ends. */
function narrow(old: string, { from, to, insert }: TextChange): TextChange {
  const change = changeBetween(old.slice(from, to), insert)
  return { from: from + change.from, to: from + change.to, insert: change.insert }
}

/**
 * New lines could as well begin at the end of the line before them as at the start of the one behind. Seen the first
 * way, they part no line from a cursor or from words that are typed there at the same time.
 */
function atLineEnd(old: string, change: TextChange): TextChange {
  const { from, to, insert } = change
  const shift = insert.length - insert.lastIndexOf('\n')
  if (from !== to || shift > insert.length || old.slice(from - shift, from) !== insert.slice(-shift)) return change
  return { from: from - shift, to: from - shift, insert: insert.slice(-shift) + insert.slice(0, -shift) }
}

/** The same for a text that has changed in several places: the lines between them are left alone. */
export function changesBetween(old: string, next: string): TextChange[] {
  const whole = changeBetween(old, next)
  if (whole.from === whole.to) return whole.insert ? [atLineEnd(old, whole)] : []
  return changesApart(old, next, /\n/).map((change) => atLineEnd(old, narrow(old, change)))
}

/**
 * Returns the stretches in which a change replaces words: in each line, the words between them occur once before and
 * after. Null if the change adds or removes lines.
 */
export function changedWords(old: string, { from, to, insert }: TextChange): TextChange[] | null {
  let start = old.slice(0, from).lastIndexOf('\n') + 1
  const end = to + old.slice(to).search(/\n|$/)
  const lines = old.slice(start, end).split('\n')
  const nextLines = (old.slice(start, from) + insert + old.slice(to, end)).split('\n')
  if (lines.length !== nextLines.length) return null
  return lines.flatMap((line, index) => {
    const at = start
    start += line.length + 1
    return changesApart(line, nextLines[index]!, /\s/).map((change) => ({
      from: at + change.from,
      to: at + change.to,
      insert: change.insert,
    }))
  })
}

/** The same as `changesBetween`, but in changed lines, the words between the changes are left alone, too. */
export const wordChangesBetween = (old: string, next: string): TextChange[] =>
  changesBetween(old, next).flatMap(
    (change) => changedWords(old, change)?.map((words) => narrow(old, words)) ?? [change],
  )

/**
 * Merges what two writers have made of the same text. If both have changed the same words, it returns both texts, mine
 * first.
 */
export function mergeTexts(old: string, mine: string, theirs: string): string {
  if (mine === old) return theirs
  if (!theirs || theirs === old || theirs === mine) return mine
  const my = changeBetween(old, mine)
  const changes = changesBetween(old, theirs)
  const isApart = ({ from, to, insert }: TextChange) =>
    to < my.from || from > my.to || (from === my.to && insert.startsWith('\n'))
  if (!changes.every(isApart)) return `${mine}\n\n${theirs}`
  const behind = changes.findIndex(({ from }) => from >= my.to)
  changes.splice(behind < 0 ? changes.length : behind, 0, my)
  return changes.reduceRight((text, { from, to, insert }) => text.slice(0, from) + insert + text.slice(to), old)
}
