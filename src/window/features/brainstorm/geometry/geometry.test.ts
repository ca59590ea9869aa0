import { expect, test } from 'vitest'
import type { BrainstormNode } from '#shared/brainstorm/index.ts'
import { anchorTowards, findConnectTarget, getAnchorPoint, nearestAnchorSide } from './anchors.ts'
import { edgePath, routeBrainstormEdge } from './edge-curve.ts'
import { assignParentFrame, collectDragGroup } from './frames.ts'
import { rectsIntersect } from './rectangles.ts'
import { snapNodePosition } from './snapping.ts'
import { fitBoard, screenToBoard, wheelDelta, zoomAt } from './viewport.ts'

const card = (id: string, x: number, y: number, width = 100, height = 100, more: Partial<BrainstormNode> = {}) => {
  return { id, type: 'text', x, y, width, height, ...more } as BrainstormNode
}
const frame = (id: string, x: number, y: number, size: number) => card(id, x, y, size, size, { type: 'group' })

test('zooming keeps the point under the pointer, and ends at its limits', () => {
  const view = { x: 100, y: 50, zoom: 2 }
  const pointer = { x: 300, y: 250 }
  const under = screenToBoard(pointer, { x: 0, y: 0 }, view)
  for (const factor of [1.5, 9, 0.01]) {
    const zoomed = zoomAt(view, pointer, factor)
    expect(screenToBoard(pointer, { x: 0, y: 0 }, zoomed).x).toBeCloseTo(under.x)
    expect(zoomed.zoom).toBe(Math.min(3, Math.max(0.15, 2 * factor)))
  }
  expect(wheelDelta({ deltaX: 0, deltaY: 3, deltaMode: 1 })).toEqual({ x: 0, y: 48 })
  expect(fitBoard([], { width: 9, height: 9 })).toEqual({ x: 0, y: 0, zoom: 1 })
  expect(fitBoard([card('a', 100, 100)], { width: 1000, height: 800 })).toEqual({ x: 320, y: 220, zoom: 1.2 })
})

test.each([
  ['the small card and not its frame', { x: 110, y: 150 }, undefined, 'inner left'],
  ['the frame where nothing else is', { x: 20, y: 200 }, undefined, 'frame left'],
  ['a near side', { x: 544, y: 50 }, undefined, 'far right'],
  ['nothing beyond reach', { x: 545, y: 50 }, undefined, null],
  ['no card to itself', { x: 110, y: 150 }, 'inner', 'frame left'],
])('an edge connects to %s', (_case, point, excluded, expected) => {
  const cards = [frame('frame', 0, 0, 380), card('inner', 100, 100), card('far', 400, 0)]
  const target = findConnectTarget(point, cards, excluded)
  expect(target && `${target.node.id} ${target.side}`).toBe(expected)
})

test('edges leave cards at the side that faces the other end', () => {
  const cards = new Map([card('a', 0, 0), card('b', 300, 0)].map((one) => [one.id, one]))
  expect(routeBrainstormEdge({ id: 'e', from: 'a', to: 'b', toAnchor: 'top' }, cards)).toEqual({
    start: getAnchorPoint(cards.get('a')!, 'right'),
    end: getAnchorPoint(cards.get('b')!, 'top'),
  })
  const free = routeBrainstormEdge({ id: 'e', fromPoint: { x: 50, y: 300 }, to: 'a' }, cards)
  expect(free).toEqual({ start: { x: 50, y: 300, nx: 0, ny: -1 }, end: { x: 50, y: 100, nx: 0, ny: 1 } })
  expect(routeBrainstormEdge({ id: 'e', from: 'gone', to: 'a' }, cards)).toBeNull()
  expect(nearestAnchorSide(card('a', 0, 0), { x: 50, y: 50 })).toBe('right')
  expect(edgePath({ x: 0, y: 0, nx: 1, ny: 0 }, { x: 100, y: 0, nx: -1, ny: 0 })).toBe('M 0 0 C 50 0, 50 0, 100 0')
  expect(anchorTowards({ x: 1, y: 1 }, { x: 1, y: 1 })).toEqual({ x: 1, y: 1, nx: 0, ny: 0 })
})

test('a dragged card snaps to the nearest line within reach', () => {
  const cards = [card('moving', 0, 0), card('other', 200, 400)]
  const snap = (x: number) => snapNodePosition(new Set(['moving']), { x, y: 0, width: 100, height: 100 }, cards)
  expect([snap(206).snapX, snap(206.01).snapX, snap(153).snapX]).toEqual([200, null, 150])
  expect(snap(153).guides).toEqual([
    { axis: 'x', pos: 200, start: 0, end: 500 },
    { axis: 'x', pos: 250, start: 0, end: 500 },
  ])
  expect(rectsIntersect(cards[0]!, card('beside', 100, 0))).toBe(false)
})

test('cards belong to the smallest frame around their middle, and move with it', () => {
  const frames = [frame('big', 0, 0, 500), frame('small', 0, 0, 200), frame('same', 0, 0, 200)]
  const inside = assignParentFrame(card('a', 50, 50), frames)
  expect(inside.parentFrameId).toBe('small')
  expect(assignParentFrame(inside, frames)).toBe(inside)
  expect('parentFrameId' in assignParentFrame({ ...inside, x: 900 }, frames)).toBe(false)
  const cards = [inside, ...frames, card('b', 0, 0)]
  const dragged = (grabbed: number, ...selected: string[]) =>
    collectDragGroup(cards[grabbed]!, selected, cards).map(({ id }) => id)
  expect([dragged(2), dragged(2, 'small', 'b'), dragged(2, 'b')]).toEqual([
    ['a', 'small'],
    ['a', 'small', 'b'],
    ['a', 'small'],
  ])
})
