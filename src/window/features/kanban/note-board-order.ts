import type { KanbanOrderEntry } from '#core/kanban/index.ts'
import { identityOfTaskText } from '#core/tasks/index.ts'
import { hashTaskContent, parseTaskLine } from '#shared/markdown/index.ts'
import type { NoteBoardCard } from './note-task-board.tsx'

interface Place {
  column: string
  position: number
}

/** The places of the cards on a note's board, by the hash of their words. Equal cards have one each. */
export type BoardPlaces = ReadonlyMap<string, Place[]>

/** If several cards have the same text, all but the first have a number after the hash. */
const hashOf = (key: string) => key.replace(/#\d+$/, '')
const keyOf = (hash: string, count: number) => (count > 1 ? `${hash}#${count}` : hash)

/** Dates and the like, which change with the status, don't count. */
export function cardKeys(texts: readonly string[]): string[] {
  const counts = new Map<string, number>()
  return texts.map((text) => {
    const hash = hashTaskContent(identityOfTaskText(text) ?? text)
    const count = (counts.get(hash) ?? 0) + 1
    counts.set(hash, count)
    return keyOf(hash, count)
  })
}

const countOf = (key: string) => Number(/#(\d+)$/.exec(key)?.[1] ?? 1)

export function boardPlaces(entries: readonly KanbanOrderEntry[]): BoardPlaces {
  const places = new Map<string, Place[]>()
  const inNote = [...entries].sort((one, other) => countOf(one.taskHash) - countOf(other.taskHash))
  for (const { taskHash, columnStatus: column, position } of inNote) {
    const equal = places.get(hashOf(taskHash))
    if (equal) equal.push({ column, position })
    else places.set(hashOf(taskHash), [{ column, position }])
  }
  return places
}

/** Cards without a place stand last, as in the note. One that changed its column elsewhere keeps its height. */
export function inOrder(cards: readonly NoteBoardCard[], places: BoardPlaces): NoteBoardCard[] {
  const free = new Map(Array.from(places, ([hash, equal]) => [hash, [...equal]]))
  const positions = new Map<NoteBoardCard, number>()
  const byLine = [...cards].sort((one, other) => one.lineNumber - other.lineNumber)
  for (const isSameColumn of [true, false]) {
    for (const card of byLine) {
      const left = positions.has(card) ? undefined : free.get(hashOf(card.contentHash))
      const at = left?.findIndex(({ column }) => !isSameColumn || column === card.status) ?? -1
      if (at >= 0) positions.set(card, left!.splice(at, 1)[0]!.position)
    }
  }
  const positionOf = (card: NoteBoardCard) => positions.get(card) ?? Number.MAX_SAFE_INTEGER
  return [...cards].sort((one, other) => positionOf(one) - positionOf(other))
}

const repeats = ({ text }: NoteBoardCard) => Boolean(parseTaskLine(`- [ ] ${text}`)?.fields.recurrence)

/** A repeating card that is moved to "Done" leaves its next occurrence behind, which gets its place. */
export function withNextOccurrences(
  entries: readonly KanbanOrderEntry[],
  cards: readonly NoteBoardCard[],
): KanbanOrderEntry[] {
  const keys = new Set(entries.map(({ taskHash }) => taskHash))
  const finished = new Set(entries.flatMap((entry) => (entry.columnStatus === 'done' ? [entry.taskHash] : [])))
  let next = [...entries]
  for (const [position, card] of cards.filter(({ status }) => status === 'todo').entries()) {
    if (!finished.has(card.contentHash) || !repeats(card)) continue
    const hash = hashOf(card.contentHash)
    let count = 1
    while (keys.has(keyOf(hash, count))) count++
    const isBelow = (entry: KanbanOrderEntry) => entry.columnStatus === 'todo' && entry.position >= position
    next = next.map((entry) => (isBelow(entry) ? { ...entry, position: entry.position + 1 } : entry))
    next.push({ taskHash: keyOf(hash, count), columnStatus: 'todo', position })
  }
  return next
}

export const NOTE_BOARD_STATUSES = ['todo', 'in_progress', 'done'] as const
export type NoteBoardStatus = (typeof NOTE_BOARD_STATUSES)[number]

/** The cards of each column. */
export type Lanes = Record<NoteBoardStatus, readonly NoteBoardCard[]>

export const lanesOf = (cards: readonly NoteBoardCard[], columnOf = ({ status }: NoteBoardCard): string => status) => {
  const lane = (column: NoteBoardStatus) => cards.filter((card) => columnOf(card) === column)
  return { todo: lane('todo'), in_progress: lane('in_progress'), done: lane('done') }
}

/** Puts the cards where they stood before, whatever their status is now. New ones stand last. */
export function stillLanes(before: Lanes, cards: readonly NoteBoardCard[]): Lanes {
  const places = new Map<string, { column: NoteBoardStatus; at: number }>()
  for (const column of NOTE_BOARD_STATUSES)
    for (const [at, { contentHash }] of before[column].entries()) places.set(contentHash, { column, at })
  const heightOf = ({ contentHash }: NoteBoardCard) => places.get(contentHash)?.at ?? cards.length
  const sorted = [...cards].sort((one, other) => heightOf(one) - heightOf(other))
  return lanesOf(sorted, ({ contentHash, status }) => places.get(contentHash)?.column ?? status)
}
