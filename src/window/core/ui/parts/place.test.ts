import { expect, test } from 'vitest'
import { cornerFor, pointSpot } from './place.ts'

const room = { width: 1000, height: 600 }
const menu = { width: 200, height: 300 }
const button = { left: 100, right: 140, top: 40, bottom: 70 }

test('floating parts stay inside the window and change sides where there is no room', () => {
  expect([
    cornerFor(menu, pointSpot(50, 60), 'below', room),
    cornerFor(menu, pointSpot(990, 590), 'below', room),
    cornerFor(menu, button, 'below', room),
    cornerFor(menu, { ...button, top: 500, bottom: 530 }, 'below', room),
    cornerFor(menu, { ...button, left: 820, right: 980 }, 'beside', room),
    cornerFor(menu, { ...button, left: 500, right: 700 }, 'beside', room, true),
    cornerFor({ width: 2000, height: 900 }, button, 'below', room),
  ]).toEqual([
    { x: 50, y: 60 },
    { x: 792, y: 290 },
    { x: 100, y: 76 },
    { x: 100, y: 194 },
    { x: 622, y: 35 },
    { x: 302, y: 35 },
    { x: 8, y: 8 },
  ])
})
