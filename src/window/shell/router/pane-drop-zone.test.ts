import { expect, test } from 'vitest'
import { paneDropZoneAt } from './pane-drop-zone.ts'

const area = (width: number, height: number) => ({ right: width, bottom: height, width, height })

test.each([
  [{ clientX: 840, clientY: 100 }, area(1000, 800), true, 'right'],
  [{ clientX: 839, clientY: 100 }, area(1000, 800), true, 'center'],
  [{ clientX: 100, clientY: 140 }, area(1000, 200), true, 'bottom'],
  [{ clientX: 100, clientY: 139 }, area(1000, 200), true, 'center'],
  [{ clientX: 999, clientY: 799 }, area(1000, 800), true, 'right'],
  [{ clientX: 999, clientY: 799 }, area(1000, 800), false, 'center'],
])('%o in %o: %s gives %s', (point, pane, canSplit, zone) => {
  expect(paneDropZoneAt(point, pane, canSplit)).toBe(zone)
})
