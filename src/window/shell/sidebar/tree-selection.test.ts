import { expect, test } from 'vitest'
import { selectLine } from './tree-selection.ts'

const lines = ['a', 'b', 'c', 'd'].map((path) => ({
  depth: 0,
  file: { path, name: path, isDirectory: false, modified: 0 },
}))
const keys = (held = '') => ({ shiftKey: held.includes('shift'), ctrlKey: held.includes('ctrl'), metaKey: false })

test.each<
  [
    selected: string,
    anchor: string | null,
    active: string | null,
    held: string,
    pressed: string,
    expected: [string, string | null],
  ]
>([
  ['', null, null, 'ctrl', 'b', ['b', 'b']],
  ['bd', 'd', null, 'ctrl', 'b', ['d', 'b']],
  ['', 'c', null, 'shift', 'a', ['abc', 'c']],
  ['d', 'a', null, 'shift', 'b', ['dab', 'a']],
  ['', null, 'b', 'shift', 'c', ['bc', null]],
  ['a', null, null, 'shift', 'c', ['c', 'c']],
  ['a', 'in a closed folder', null, 'shift', 'c', ['a', 'in a closed folder']],
  ['', 'a', null, 'ctrl shift', 'b', ['ab', 'a']],
])('from "%s", anchor %s, open %s: %s and a press on %s', (selected, anchor, active, held, pressed, expected) => {
  const next = selectLine({ selected: new Set(selected), anchor }, lines, pressed, keys(held), active)
  expect([[...next.selected].join(''), next.anchor]).toEqual(expected)
})
