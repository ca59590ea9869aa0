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

/** Returns the start of each line that occurs only once in the text. Other lines have null. */
function singleLines(text: string): Map<string, number | null> {
  const starts = new Map<string, number | null>()
  let start = 0
  for (const line of text.split('\n')) {
    starts.set(line, starts.has(line) ? null : start)
    start += line.length + 1
  }
  return starts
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
  const nextStarts = singleLines(next)
  const changes: TextChange[] = []
  let oldFrom = 0
  let nextFrom = 0
  const compareUpTo = (oldTo: number, nextTo: number) => {
    const { from, to, insert } = changeBetween(old.slice(oldFrom, oldTo), next.slice(nextFrom, nextTo))
    if (from < to || insert) changes.push(atLineEnd(old, { from: oldFrom + from, to: oldFrom + to, insert }))
  }
  for (const [line, start] of singleLines(old)) {
    const nextStart = nextStarts.get(line) ?? -1
    if (start === null || nextStart < nextFrom || !line.trim()) continue
    compareUpTo(start, nextStart)
    oldFrom = start + line.length
    nextFrom = nextStart + line.length
  }
  compareUpTo(old.length, next.length)
  return changes
}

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
