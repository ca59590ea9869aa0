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
const inLineOrder = (rows: readonly ActionItem[]) => rows.toSorted((one, other) => lineOf(one) - lineOf(other))

/** Follows the links to a place that still points to itself, shortening the way for the next search. */
function follow(links: Int32Array, from: number): number {
  let place = from
  while (links[place] !== place) place = links[place] = links[links[place]!]!
  return place
}

/**
 * Takes items away, each time the one nearest to a line; of two as near the one read first. Quick for thousands of items
 * too, as the same task noted down every day for years gives them.
 */
function takeNearest<Item>(items: readonly Item[], lineOf: (item: Item) => number): (line: number) => Item | undefined {
  const ordered = Array.from(items, (item, read) => ({ item, read, at: lineOf(item) })).sort(
    (one, other) => one.at - other.at,
  )
  // Places are counted from 1. The first and the last number mean that there is no item on that side.
  const before = Int32Array.from({ length: items.length + 2 }, (_, place) => place)
  const after = before.slice()
  return (line) => {
    let low = 0
    for (let high = ordered.length; low < high;) {
      const middle = (low + high) >> 1
      if (ordered[middle]!.at < line) low = middle + 1
      else high = middle
    }
    const above = follow(before, low)
    const below = follow(after, low + 1)
    const [upper, lower] = [ordered[above - 1], ordered[below - 1]]
    if (!upper && !lower) return undefined
    const difference = upper && lower ? line - upper.at - (lower.at - line) || upper.read - lower.read : 0
    const place = upper && (!lower || difference < 0) ? above : below
    before[place] = place - 1
    after[place] = place + 1
    return ordered[place - 1]!.item
  }
}

const wordsOf = (text: string) => text.split(/\s+/)

function countCommonWords(one: string, other: string): number {
  const words = new Set(wordsOf(one))
  return wordsOf(other).filter((word) => words.has(word)).length
}

/**
 * Matches what stands above and below the changed lines, both in line order. Of tasks with the same words, the nearest row
 * may be that of another one. A single task at the end proves nothing.
 */
function unchangedAround(tasks: readonly HashedTask[], rows: readonly ActionItem[]): [HashedTask, ActionItem][] {
  const fewest = Math.min(tasks.length, rows.length)
  const moved = fewest && tasks.at(-1)!.lineNumber - lineOf(rows.at(-1)!)
  const fits = (task: HashedTask, row: ActionItem, by: number) =>
    task.text === row.text && task.lineNumber === lineOf(row) + by
  let above = 0
  while (above < fewest && fits(tasks[above]!, rows[above]!, 0)) above++
  let below = 0
  while (above + below < fewest && fits(tasks.at(-1 - below)!, rows.at(-1 - below)!, moved)) below++
  if (below < 2) below = 0
  const pairs = tasks.slice(0, above).map((task, at): [HashedTask, ActionItem] => [task, rows[at]!])
  for (let back = 1; back <= below; back++) pairs.push([tasks.at(-back)!, rows.at(-back)!])
  return pairs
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

  for (const [task, row] of unchangedAround(tasks, inLineOrder(rows)))
    if (!matches.has(task) && !taken.has(row)) take(task, row)

  type Alike = (tasks: HashedTask[], rows: ActionItem[]) => void
  function forAlike(keyOfTask: (task: HashedTask) => string, keyOfRow: (row: ActionItem) => string, match: Alike) {
    const alike = groupFree(keyOfRow)
    const left = new Map(Array.from(alike.keys(), (key): [string | number, HashedTask[]] => [key, []]))
    for (const task of tasks) if (!matches.has(task)) left.get(keyOfTask(task))?.push(task)
    for (const [key, members] of left) if (members.length) match(members, alike.get(key)!)
  }
  const withSameText = (match: Alike) =>
    forAlike(
      (task) => task.text,
      (row) => row.text,
      match,
    )
  const withSameWords = (match: Alike) =>
    forAlike(
      (task) => task.contentHash,
      (row) => row.content_hash,
      match,
    )
  // As many as before keep their order, also if one was ticked or opened, which changes its text. Tasks with the same words
  // may have different dates, so the text counts first.
  const inOrder: Alike = (members, found) => {
    if (members.length !== found.length) return
    for (const [at, row] of inLineOrder(found).entries()) take(members[at]!, row)
  }
  withSameText(inOrder)
  withSameWords(inOrder)

  // One of them has got other words. Lines may have been added above at the same time, so the order tells which.
  const [leftTasks, leftRows] = [tasks.filter((task) => !matches.has(task)), rows.filter((row) => !taken.has(row))]
  if (leftTasks.length === leftRows.length) {
    for (const [at, row] of inLineOrder(leftRows).entries())
      if (row.content_hash === leftTasks[at]!.contentHash) take(leftTasks[at]!, row)
  }

  // Some were added or deleted. The fewer choose among the more: otherwise the first task would take the row of the next one.
  const nearest: Alike = (members, found) => {
    if (members.length <= found.length) {
      const takeRow = takeNearest(found, lineOf)
      for (const task of members) take(task, takeRow(task.lineNumber))
    } else {
      const takeTask = takeNearest(members, ({ lineNumber }) => lineNumber)
      for (const row of inLineOrder(found)) take(takeTask(lineOf(row))!, row)
    }
  }
  withSameText(nearest)
  withSameWords(nearest)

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
