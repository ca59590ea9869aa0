import { expect, test } from 'vitest'
import type { KanbanOrderEntry } from '#core/kanban/index.ts'
import { boardPlaces, cardKeys, inOrder, lanesOf, stillLanes, withNextOccurrences } from './note-board-order.ts'
import type { NoteBoardCard } from './note-task-board.tsx'

/** Creates tasks from "status text", one in each line. */
function cardsOf(...lines: string[]): NoteBoardCard[] {
  const parts = lines.map((line) => line.split(/ (.*)/s) as [NoteBoardCard['status'], string])
  const keys = cardKeys(parts.map(([, text]) => text))
  return parts.map(([status, text], at) => {
    return { id: `${at}`, text, status, lineNumber: at + 1, contentHash: keys[at]! }
  })
}

/** Returns the order that the board sends after a card has changed its column. */
const orderOf = (cards: readonly NoteBoardCard[]): KanbanOrderEntry[] =>
  ['todo', 'in_progress', 'done'].flatMap((columnStatus) =>
    cards
      .filter(({ status }) => status === columnStatus)
      .map(({ contentHash: taskHash }, position) => ({ taskHash, columnStatus, position })),
  )
const shown = (cards: readonly NoteBoardCard[], entries: KanbanOrderEntry[], column: string) =>
  inOrder(cards, boardPlaces(entries)).flatMap(({ status, text }) => (status === column ? [text] : []))

test('cards with equal words keep places of their own', () => {
  const cards = cardsOf('todo Call 📅 2027-01-04', 'todo Write', 'todo Call 📅 2027-01-08')
  const arranged = [cards[2]!, cards[1]!, cards[0]!]
  expect(shown(cards, orderOf(arranged), 'todo')).toEqual(arranged.map(({ text }) => text))
})

test('the next occurrence of a repeating card takes its place, however it was finished', () => {
  const water = 'Water 🔁 every day 📅 2027-01-'
  const before = cardsOf('todo Bake', `todo ${water}04`, 'todo Call', 'done Dig')
  const arranged = [before[2]!, before[1]!, before[0]!, before[3]!]
  const after = cardsOf('todo Bake', `todo ${water}05`, `done ${water}04 ✅ 2027-01-04`, 'todo Call', 'done Dig')
  const expected = ['Call', `${water}05`, 'Bake']
  expect(shown(after, orderOf(arranged), 'todo')).toEqual(expected)

  const moved = { ...before[1]!, status: 'done' as const }
  const entries = withNextOccurrences(orderOf([before[2]!, before[0]!, moved, before[3]!]), arranged)
  expect(shown(after, entries, 'todo')).toEqual(expected)
  expect(shown(after, entries, 'done')).toEqual([`${water}04 ✅ 2027-01-04`, 'Dig'])
})

test('while cards are ticked one after the other, each column keeps its cards, and a next occurrence the place', () => {
  const before = cardsOf('todo Bake', 'todo Water 🔁 every day 📅 2027-01-04', 'todo Call', 'done Dig')
  // The note's text lists finished tasks last.
  const after = cardsOf(
    'todo Water 🔁 every day 📅 2027-01-05',
    'todo Call',
    'done Bake',
    'done Water 🔁 every day 📅 2027-01-04',
    'done Dig',
  )
  const lanes = stillLanes(lanesOf(before), after)
  const words = (column: 'todo' | 'done') => lanes[column].map(({ text }) => text.split(' ')[0])
  expect(words('todo')).toEqual(['Bake', 'Water', 'Call'])
  expect(words('done')).toEqual(['Dig', 'Water'])
})
