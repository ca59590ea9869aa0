import { expect, test } from 'vitest'
import { cardCorner } from './card-corner.ts'

test.each([
  // where, left, right, top, room, corner
  ['after the item', 100, 220, 300, 1280, { left: 232, top: 292 }],
  ['before it at the edge of the window', 1000, 1120, 300, 1280, { left: 608, top: 292 }],
  ['in the middle of a narrow window', 100, 300, 2, 500, { left: 60, top: 12 }],
  ['over the whole of a phone', 20, 300, 700, 360, { left: 12, top: 388 }],
])('a card stands %s', (_, left, right, top, width, corner) =>
  expect(cardCorner({ left, right, top, bottom: top + 40 }, 400, { width, height: 800 })).toEqual(corner),
)
