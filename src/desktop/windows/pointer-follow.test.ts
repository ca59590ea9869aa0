import { expect, test } from 'vitest'
import { resized } from './pointer-follow.ts'

const start = { x: 100, y: 100, width: 400, height: 300 }

test.each([
  ['right', 50, 50, { x: 100, y: 100, width: 450, height: 300 }],
  ['top-left', 50, -50, { x: 150, y: 50, width: 350, height: 350 }],
  // The far corner stays, although the pointer goes beyond the least size.
  ['top-left', 500, 500, { x: 300, y: 250, width: 200, height: 150 }],
  ['bottom-right', -500, -500, { x: 100, y: 100, width: 200, height: 150 }],
])('dragging the %s edge by %i, %i', (edge, x, y, expected) => {
  expect(resized(start, edge, x, y, { width: 200, height: 150 })).toEqual(expected)
})
