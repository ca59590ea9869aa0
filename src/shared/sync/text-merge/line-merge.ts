import { createTokenTable, tokenChanges } from './token-changes.ts'

/** The ancestor's lines from `start` up to `end` give way to these, which have no line breaks. */
export interface TextHunk {
  start: number
  end: number
  lines: string[]
}

/** Comparing texts with more lines that the other one lacks would stop the program for seconds. */
const MAX_FOREIGN_LINES = 5000

const countForeign = (codes: string, other: string) => {
  const known = new Set(other)
  return Array.from(codes).filter((code) => !known.has(code)).length
}

/** A line break at the end of the text makes no difference. */
const linesOf = (text: string) => (text === '' ? [] : text.replace(/\n$/, '').split('\n'))

/** No clock limits the comparison: every device must come to the same result. */
export function computeLineHunks(ancestor: string, other: string): TextHunk[] {
  if (ancestor === other) return []
  const before = linesOf(ancestor)
  const after = linesOf(other)
  const table = createTokenTable()
  const [beforeCodes, afterCodes] = [before, after].map((lines) => table.encode(lines.map((line) => `${line}\n`)))
  const isComparable =
    typeof beforeCodes === 'string' &&
    typeof afterCodes === 'string' &&
    countForeign(beforeCodes, afterCodes) + countForeign(afterCodes, beforeCodes) <= MAX_FOREIGN_LINES
  if (!isComparable) return [{ start: 0, end: before.length, lines: after }]
  return tokenChanges(beforeCodes, afterCodes, 0).map(({ start, end, insert }) => ({
    start,
    end,
    lines: linesOf(table.decode(insert)),
  }))
}

const isInsertion = ({ start, end }: TextHunk) => start === end

function touchSameLines(a: TextHunk, b: TextHunk): boolean {
  if (isInsertion(a) && isInsertion(b)) return a.start === b.start
  return a.start < b.end && b.start < a.end
}

function hunksConflict(local: readonly TextHunk[], remote: readonly TextHunk[]): boolean {
  let [localIndex, remoteIndex] = [0, 0]
  for (;;) {
    const a = local[localIndex]
    const b = remote[remoteIndex]
    if (!a || !b) return false
    if (touchSameLines(a, b)) return true
    if (a.end < b.end || (a.end === b.end && a.start <= b.start)) localIndex++
    else remoteIndex++
  }
}

function applyHunks(ancestor: string, hunks: readonly TextHunk[]): string {
  const before = ancestor.split('\n')
  const after: string[] = []
  let position = 0
  for (const { start, end, lines } of hunks) {
    for (; position < start; position++) after.push(before[position]!)
    for (const line of lines) after.push(line)
    position = Math.max(position, end)
  }
  for (; position < before.length; position++) after.push(before[position]!)
  return after.join('\n')
}

/** Joins the changes of both sides, unless they concern the same lines. */
export function mergeTextThreeWay(
  ancestor: string,
  local: string,
  remote: string,
): { merged: boolean; content: string } {
  if (local === remote) return { merged: true, content: local }
  const localHunks = computeLineHunks(ancestor, local)
  const remoteHunks = computeLineHunks(ancestor, remote)
  if (localHunks.length === 0) return { merged: true, content: remote }
  if (remoteHunks.length === 0) return { merged: true, content: local }
  if (hunksConflict(localHunks, remoteHunks)) return { merged: false, content: '' }
  const hunks = [...localHunks, ...remoteHunks].sort((a, b) => a.start - b.start || a.end - b.end)
  return { merged: true, content: applyHunks(ancestor, hunks) }
}
