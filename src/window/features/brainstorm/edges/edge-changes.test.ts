import { expect, test } from 'vitest'
import { brainstormBoardFile } from '#core/brainstorm/index.ts'
import type { BrainstormEdge } from '#shared/brainstorm/index.ts'
import { edgeBetween, withEndAt, withLabel } from './edge-changes.ts'

const empty = brainstormBoardFile.createEmpty()
const nodes = ['a', 'b', 'c'].map((id, at) => {
  return { id, type: 'text' as const, x: at * 300, y: 0, width: 200, height: 100 }
})
const boardWith = (...edges: BrainstormEdge[]) => ({ ...empty, nodes, edges })
const ab = { id: 'ab', from: 'a', to: 'b', toAnchor: 'top' } as const

test('two cards have one edge in each direction', () => {
  const connect = (from: string, to: number) =>
    edgeBetween(boardWith(ab), from, 'right', { node: nodes[to]!, side: 'left', anchor: { x: 0, y: 0, nx: 0, ny: 0 } })
  expect(connect('a', 1)).toBeNull()
  expect(connect('b', 0)).toMatchObject({ from: 'b', to: 'a', fromAnchor: 'right', toAnchor: 'left' })
})

test.each([
  ['to another card', { x: 650, y: 90 }, [], { id: 'ab', from: 'a', to: 'c', toAnchor: 'bottom' }],
  ['into free space', { x: 300, y: 400 }, [], { id: 'ab', from: 'a', toPoint: { x: 300, y: 400 } }],
  ['to the card at its other end', { x: 50, y: 50 }, [], { id: 'ab', from: 'a', toPoint: { x: 50, y: 50 } }],
  ['where it would repeat another edge', { x: 650, y: 90 }, [{ id: 'ac', from: 'a', to: 'c' }], ab],
])('an end moves %s', (_case, point, others, expected) => {
  expect(withEndAt(boardWith(ab, ...others), 'ab', 'to', point).edges[0]).toEqual(expected)
})

test('a label can be removed', () => {
  const named = withLabel(boardWith(ab), 'ab', ' leads to ')
  expect(named.edges).toEqual([{ ...ab, label: 'leads to' }])
  expect(withLabel(named, 'ab', '  ').edges).toEqual([ab])
})
