import { expect, test } from 'vitest'
import { fitToScreens } from './x-screens.ts'

const laptop = { x: 0, y: 30, width: 1366, height: 738 }
const large = { x: 1366, y: 0, width: 3840, height: 2160 }
const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })

test.each([
  ['a new window is no larger than the screen', [laptop], null, rect(0, 0, 1400, 900), rect(0, 0, 1366, 738)],
  ['a new window that has room keeps its size', [large, laptop], null, rect(0, 0, 1400, 900), rect(0, 0, 1400, 900)],
  ['its screen is gone', [laptop], 'placed', rect(2000, 500, 1400, 900), rect(0, 30, 1366, 738)],
  ['a small one, too', [laptop], 'placed', rect(2000, 500, 580, 440), rect(786, 328, 580, 440)],
  ['partly outside', [laptop, large], 'placed', rect(5000, 100, 800, 600), rect(4406, 100, 800, 600)],
  ['across two screens', [laptop, large], 'placed', rect(1000, 100, 800, 600), rect(1000, 100, 800, 600)],
])('%s', (_name, areas, place, before, after) => {
  expect(fitToScreens(before, areas, Boolean(place))).toEqual(after)
})
