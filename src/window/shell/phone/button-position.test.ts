import { expect, test } from 'vitest'
import { clampButtonPosition, type FabPosition } from './button-position.ts'

test.each<[number, number, FabPosition, FabPosition]>([
  [390, 844, { right: -30, bottom: 5000 }, { right: 8, bottom: 796 }],
  [390, 844, { right: 20, bottom: 96 }, { right: 20, bottom: 96 }],
  [50, 40, { right: 30, bottom: 30 }, { right: 8, bottom: 8 }],
])('in a window of %i x %i', (innerWidth, innerHeight, position, shown) => {
  expect(clampButtonPosition(position, { innerWidth, innerHeight } as typeof window)).toEqual(shown)
})
