import type { ActionItem } from './action-item.ts'
import type { HashedTask } from './task-rows.ts'

function group<Key>(rows: readonly ActionItem[], keysOf: (row: ActionItem) => (Key | null)[]): Map<Key, ActionItem[]> {
  const groups = new Map<Key, ActionItem[]>()
  for (const row of rows) {
    for (const key of keysOf(row)) {
      if (key === null) continue
      const members = groups.get(key)
      if (members) members.push(row)
      else groups.set(key, [row])
    }
  }
  return groups
}

const lineOf = (row: ActionItem) => row.line_number ?? 0

/** Follows the links to a place that still points to itself, shortening the way for the next search. */
function follow(links: Int32Array, from: number): number {
  let place = from
  while (links[place] !== place) place = links[place] = links[links[place]!]!
  return place
}

/**
 * Takes rows away, each time the one nearest to a line; of two as near the one read first. Quick for thousands of rows
 * too, as the same task noted down every day for years gives them.
 */
function takeNearest(rows: readonly ActionItem[]): (line: number) => ActionItem | undefined {
  const ordered = Array.from(rows, (row, read) => ({ row, read })).sort(
    (one, other) => lineOf(one.row) - lineOf(other.row),
  )
  // Places are counted from 1. The first and the last number mean that there is no row on that side.
  const before = Int32Array.from({ length: rows.length + 2 }, (_, place) => place)
  const after = before.slice()
  return (line) => {
    let low = 0
    for (let high = ordered.length; low < high;) {
      const middle = (low + high) >> 1
      if (lineOf(ordered[middle]!.row) < line) low = middle + 1
      else high = middle
    }
    const above = follow(before, low)
    const below = follow(after, low + 1)
    const [upper, lower] = [ordered[above - 1], ordered[below - 1]]
    if (!upper && !lower) return undefined
    const difference =
      upper && lower ? line - lineOf(upper.row) - (lineOf(lower.row) - line) || upper.read - lower.read : 0
    const place = upper && (!lower || difference < 0) ? above : below
    before[place] = place - 1
    after[place] = place + 1
    return ordered[place - 1]!.row
  }
}

const wordsOf = (text: string) => text.split(/\s+/)

function countCommonWords(one: string, other: string): number {
  const words = new Set(wordsOf(one))
  return wordsOf(other).filter((word) => words.has(word)).length
}

/**
 * Finds the stored row of each task: by its id wherever it went, by its text when the line moved, by its place when the
 * text was changed. Tasks without an entry are new; rows that no task took are gone.
 */
export function matchTasksToRows(
  tasks: readonly HashedTask[],
  rows: readonly ActionItem[],
): Map<HashedTask, ActionItem> {
  const matches = new Map<HashedTask, ActionItem>()
  const taken = new Set<ActionItem>()
  const take = (task: HashedTask, row: ActionItem | undefined) => {
    if (!row) return
    matches.set(task, row)
    taken.add(row)
  }
  const free = (members: ActionItem[] | undefined) => members?.find((row) => !taken.has(row))
  const groupFree = (keyOf: (row: ActionItem) => string | number | null) =>
    group(
      rows.filter((row) => !taken.has(row)),
      (row) => [keyOf(row)],
    )

  const named = tasks.filter((task) => task.taskId)
  const byId = group(named.length > 0 ? rows : [], (row) => [row.task_id, row.id])
  for (const task of named) take(task, free(byId.get(task.taskId!)))

  /** As many tasks as rows keep their order. The nearest ones would change places when a line is added above them. */
  function matchAlike(keyOfTask: (task: HashedTask) => string, keyOfRow: (row: ActionItem) => string) {
    const alike = groupFree(keyOfRow)
    const left = new Map(Array.from(alike.keys(), (key): [string | number, HashedTask[]] => [key, []]))
    for (const task of tasks) if (!matches.has(task)) left.get(keyOfTask(task))?.push(task)
    for (const [key, members] of left) {
      const found = alike.get(key)!
      const inOrder = members.length === found.length && found.toSorted((one, other) => lineOf(one) - lineOf(other))
      const nearest = inOrder ? null : takeNearest(found)
      for (const [at, task] of members.entries()) take(task, inOrder ? inOrder[at] : nearest!(task.lineNumber))
    }
  }
  // Tasks with the same words may have different dates.
  matchAlike(
    (task) => task.text,
    (row) => row.text,
  )
  matchAlike(
    (task) => task.contentHash,
    (row) => row.content_hash,
  )

  // Lines may have been added above at the same time: the tasks around have moved as far. Where the place could be that
  // of a new task, too, the words decide.
  const byLine = groupFree((row) => row.line_number)
  const pairs: { task: HashedTask; row: ActionItem; alike: number }[] = []
  for (const inOrder of byLine.size ? [tasks, tasks.toReversed()] : []) {
    let moved = 0
    for (const task of inOrder) {
      const match = matches.get(task)
      if (match) moved = task.lineNumber - lineOf(match)
      else {
        for (const line of new Set([task.lineNumber - moved, task.lineNumber])) {
          for (const row of byLine.get(line) ?? [])
            pairs.push({ task, row, alike: countCommonWords(task.text, row.text) })
        }
      }
    }
  }
  pairs.sort((one, other) => other.alike - one.alike)
  for (const { task, row } of pairs) if (!matches.has(task) && !taken.has(row)) take(task, row)
  return matches
}
