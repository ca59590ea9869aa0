import { expect, test } from 'vitest'
import { isPathInside } from './is-path-inside.ts'

test.each<[string, string | null, boolean]>([
  ['/vault/a', '/vault', true],
  ['/vault', '/vault/', true],
  ['/vault/../vault/a', '/vault', true],
  ['/vault2/a', '/vault', false],
  ['/vault/../a', '/vault', false],
  ['/a', '/', true],
  ['/a', '', true],
  ['/a', null, true],
])('%s inside %s: %s', (path, root, expected) => {
  expect(isPathInside(path, root)).toBe(expected)
})
