import { createTokenTable, type TokenChange, tokenChanges } from '#shared/sync/text-merge/index.ts'

export interface DiffRow {
  operation: 'equal' | 'delete' | 'insert'
  /** The line without its break. */
  content: string
  /** Both line numbers begin with 1. */
  oldLine?: number
  newLine?: number
  /** The row stands for so many unchanged lines. */
  omitted?: number
}

export interface LineDiffResult {
  rows: DiffRow[]
  additions: number
  removals: number
}

const DIFF_SECONDS = 1

/** A line break at the end of a text makes no difference. */
const linesOf = (text?: string | null): string[] => (text ? text.replace(/\n$/, '').split('\n') : [])

function changesBetween(before: string[], after: string[]): Pick<TokenChange, 'start' | 'end' | 'insert'>[] {
  const table = createTokenTable()
  const [old, next] = [table.encode(before), table.encode(after)]
  if (old === null || next === null) return [{ start: 0, end: before.length, insert: ' '.repeat(after.length) }]
  return tokenChanges(old, next, DIFF_SECONDS)
}

/** Compares two texts line by line. */
export function diffLines(before?: string | null, after?: string | null): LineDiffResult {
  const [oldLines, newLines] = [linesOf(before), linesOf(after)]
  let start = 0
  while (start < oldLines.length && oldLines[start] === newLines[start] && start < newLines.length) start++
  let sameAtEnd = 0
  const shorter = Math.min(oldLines.length, newLines.length) - start
  while (sameAtEnd < shorter && oldLines.at(-1 - sameAtEnd) === newLines.at(-1 - sameAtEnd)) sameAtEnd++

  const rows: DiffRow[] = []
  let [oldAt, newAt] = [0, 0]
  const keepUntil = (end: number) => {
    while (oldAt < end) rows.push({ operation: 'equal', content: oldLines[oldAt]!, oldLine: ++oldAt, newLine: ++newAt })
  }
  let [additions, removals] = [0, 0]
  const changed = (lines: string[]) => lines.slice(start, lines.length - sameAtEnd)
  for (const change of changesBetween(changed(oldLines), changed(newLines))) {
    keepUntil(start + change.start)
    for (; oldAt < start + change.end; removals++)
      rows.push({ operation: 'delete', content: oldLines[oldAt]!, oldLine: ++oldAt })
    for (const end = newAt + change.insert.length; newAt < end; additions++)
      rows.push({ operation: 'insert', content: newLines[newAt]!, newLine: ++newAt })
  }
  keepUntil(oldLines.length)
  return { rows, additions, removals }
}

/** Folds long runs of unchanged lines, but for those next to a change. */
export function collapseUnchangedLines(rows: DiffRow[], context = 3): DiffRow[] {
  if (context < 0) return rows
  const shown: DiffRow[] = []
  for (let at = 0; at < rows.length;) {
    if (rows[at]!.operation !== 'equal') {
      shown.push(rows[at++]!)
      continue
    }
    let end = at
    while (rows[end]?.operation === 'equal') end++
    const before = at === 0 ? 0 : context
    const after = end === rows.length ? 0 : context
    const run = rows.slice(at, end)
    const omitted = run.length - before - after
    if (omitted <= 1) shown.push(...run)
    else
      shown.push(...run.slice(0, before), { operation: 'equal', content: '', omitted }, ...run.slice(before + omitted))
    at = end
  }
  return shown
}
