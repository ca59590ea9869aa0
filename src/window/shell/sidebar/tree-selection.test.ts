import { expect, test } from 'vitest'
import { selectLine, selectShown, selectUpTo, type TreeSelection } from './tree-selection.ts'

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

test('what is in a folder that was closed is no longer selected', () => {
  expect([...selectShown(new Set(['d', 'x/e', 'a']), lines)]).toEqual(['d', 'a'])
})

test.each<[selected: string, anchor: string | null, steps: number[], expected: [string, string | null]]>([
  ['', 'a', [2, 3], ['cd', 'c']],
  ['', 'in a closed folder', [1, 2], ['bc', 'b']],
  ['', null, [-1, 0], ['a', 'a']],
  ['', null, [1, 2, 3, 2], ['bc', 'b']],
  ['', null, [2, 3, 2, 1], ['bc', 'c']],
  ['d', 'd', [0, 1], ['dab', 'a']],
])('from "%s", anchor %s, arrow keys with Shift to the lines %j', (selected, anchor, steps, expected) => {
  let state: TreeSelection = { selected: new Set(selected), anchor }
  steps.slice(1).forEach((to, at) => (state = selectUpTo(state, lines, steps[at]!, to)))
  expect([[...state.selected].join(''), state.anchor]).toEqual(expected)
})
