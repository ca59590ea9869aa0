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
export function narrowChange(old: string, { from, to, insert }: TextChange): TextChange {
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
  return changesApart(old, next, /\n/).map((change) => atLineEnd(old, narrowChange(old, change)))
}

/** A change of whole words or lines. */
export interface WordChange extends TextChange {
  /** Where it could be as well, since the same words stand beside it again. */
  widest: Omit<TextChange, 'insert'>
  /** Nothing that both texts have in common follows: the text may still be on its way to the disk. */
  lacksEnd: boolean
}

/** Whether a change only adds lines. */
export function addsLines(old: string, { from, to, insert }: TextChange): boolean {
  const isBehindLine = insert.startsWith('\n') && (from === old.length || old[from] === '\n')
  const isBeforeLine = insert.endsWith('\n') && (from === 0 || from === old.length || old[from - 1] === '\n')
  return from === to && (isBehindLine || isBeforeLine)
}

const wordsOf = (text: string): string[] => text.match(/\s|\S+/g) ?? []

/** Leaves out the words that are the same at both ends. */
function narrowToWords(text: string, next: string): Omit<WordChange, 'lacksEnd'> | null {
  if (text === next) return null
  const [words, nextWords] = [wordsOf(text), wordsOf(next)]
  const shorter = Math.min(words.length, nextWords.length)
  let start = 0
  while (start < shorter && words[start] === nextWords[start]) start++
  let same = 0
  while (same < shorter - start && words.at(-1 - same) === nextWords.at(-1 - same)) same++
  const end = words.length - same
  const inserted = nextWords.slice(start, nextWords.length - same)
  const changed = new Set([...words.slice(start, end), ...inserted])
  const isOther = (word: string) => word.trim() !== '' && !changed.has(word)
  const [before, behind] = [words.slice(0, start), words.slice(end)]
  const repeatedBefore = before.slice(before.findLastIndex(isOther) + 1).join('')
  const other = behind.findIndex(isOther)
  const repeatedBehind = behind.slice(0, other < 0 ? behind.length : other).join('')
  const from = before.join('').length
  const to = text.length - behind.join('').length
  return {
    from,
    to,
    insert: inserted.join(''),
    widest: {
      from: repeatedBefore.trim() ? from - repeatedBefore.length : from,
      to: repeatedBehind.trim() ? to + repeatedBehind.length : to,
    },
  }
}

/** The same as `changesBetween`, but in changed lines, the words between the changes are left alone, too. */
export function wordChangesBetween(old: string, next: string): WordChange[] {
  const asLines = (change: TextChange) => ({ ...change, widest: change, lacksEnd: false })
  const whole = atLineEnd(old, changeBetween(old, next))
  if (addsLines(old, whole)) return [asLines(whole)]
  return changesApart(old, next, /\n/).flatMap((stretch) => {
    const added = atLineEnd(old, narrowChange(old, stretch))
    if (addsLines(old, added)) return [asLines(added)]
    const { from, to, insert } = stretch
    let [lines, nextLines] = [old.slice(from, to).split('\n'), insert.split('\n')]
    const hasFewerLines = nextLines.length < lines.length
    if (lines.length !== nextLines.length) [lines, nextLines] = [[old.slice(from, to)], [insert]]
    let start = from
    return lines.flatMap((line, index) => {
      const at = start
      start += line.length + 1
      return changesApart(line, nextLines[index]!, /\s/).flatMap((words) => {
        const change = narrowToWords(line.slice(words.from, words.to), words.insert)
        if (!change) return []
        const shift = ({ from, to }: WordChange['widest']) => ({
          from: at + words.from + from,
          to: at + words.from + to,
        })
        const moved = shift(change)
        const lacksEnd = to === old.length && (hasFewerLines || moved.to === to)
        return [{ ...moved, insert: change.insert, widest: shift(change.widest), lacksEnd }]
      })
    })
  })
}

const isSpace = (character: string | undefined) => !character || /\s/.test(character)

/** Whether two writers have changed the same word, or so that their words can't stand side by side. */
function clash(old: string, mine: TextChange, theirs: TextChange): boolean {
  const [from, to] = [Math.max(mine.from, theirs.from), Math.min(mine.to, theirs.to)]
  if (from > to) return false
  const isInside = (one: TextChange) => one.from < from && from < one.to
  if (from < to || isInside(mine) || isInside(theirs)) return true
  const areBothNew = mine.from === mine.to && theirs.from === theirs.to
  if (areBothNew && mine.insert.lastIndexOf('\n') > 0 && !addsLines(old, theirs)) return true
  const isMineFirst = mine.to === from && theirs.from === from
  const [first, second] = isMineFirst ? [mine, theirs] : [theirs, mine]
  const isJoined = !isSpace(first.insert.at(-1) ?? old[first.from - 1]) && !isSpace(second.insert[0] ?? old[second.to])
  return isJoined || (areBothNew && !isSpace(mine.insert.at(-1)) && !isSpace(old[from]))
}

/** Whether the line in which I write became another one: most of its words were replaced. */
function isLineReplaced(old: string, { from }: TextChange, theirs: readonly TextChange[]): boolean {
  const start = old.slice(0, from).lastIndexOf('\n') + 1
  const end = from + old.slice(from).search(/\n|$/)
  const changes = theirs.filter((change) => change.from < end && change.to > start)
  const count = (text: string) => text.split(/\s/).filter((word) => /\p{L}/u.test(word)).length
  const replaced = changes.map((change) => count(old.slice(Math.max(start, change.from), Math.min(end, change.to))))
  const all = replaced.reduce((sum, words) => sum + words, 0)
  return all * 2 > count(old.slice(start, end)) && changes.some(({ insert }) => insert.trim())
}

/** Whether two writers have changed different words or lines. */
export function areApart(old: string, mine: readonly TextChange[], theirs: readonly TextChange[]): boolean {
  const others = theirs.filter((change) => !addsLines(old, change))
  const added = theirs.filter((change) => addsLines(old, change))
  return mine.every(
    (change) =>
      !added.some(({ from }) => change.from < from && from + 1 < change.to) &&
      !others.some((other) => clash(old, change, other)) &&
      !isLineReplaced(old, change, others),
  )
}

/**
 * Returns the other writer's changes as they can be applied beside mine. At the same place, my words come first, so that
 * a task's text stands before a date that is added to it. New lines come behind what is added to the line.
 */
export function besideMine(old: string, mine: readonly TextChange[], theirs: readonly TextChange[]): TextChange[] {
  return theirs.map((change) => {
    if (addsLines(old, change)) {
      const isEndGone = mine.some((other) => other.from <= change.from && change.from < other.to)
      if (!isEndGone || !change.insert.startsWith('\n')) return change
      return { from: change.from + 1, to: change.to + 1, insert: `${change.insert.slice(1)}\n` }
    }
    const { from, to, insert } = narrowChange(old, change)
    const isInWord = !isSpace(old[from - 1]) && !isSpace(insert[0])
    const isFirst = mine.some((other) => other.from === from && (isInWord || other.insert.startsWith('\n')))
    if (from < to || !from || !isFirst) return { from, to, insert }
    return { from: from - 1, to, insert: old[from - 1] + insert }
  })
}

/** Joins what two writers have made of the same text. Returns null if both have changed the same words. */
export function joinTexts(old: string, mine: string, theirs: string): string | null {
  if (mine === old) return theirs
  if (!theirs || theirs === old || theirs === mine) return mine
  const [my, their] = [wordChangesBetween(old, mine), wordChangesBetween(old, theirs)]
  if (!areApart(old, my, their)) return null
  return [...my, ...besideMine(old, my, their)]
    .sort((one, other) => one.from - other.from || one.to - other.to)
    .reduceRight((text, { from, to, insert }) => text.slice(0, from) + insert + text.slice(to), old)
}

/** The same for longer texts: if both have changed the same words, it returns both texts, mine first. */
export const mergeTexts = (old: string, mine: string, theirs: string): string =>
  joinTexts(old, mine, theirs) ?? `${mine}\n\n${theirs}`
