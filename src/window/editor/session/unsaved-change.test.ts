import { expect, test } from 'vitest'
import { packChange, unpackChange } from './unsaved-change.ts'

const before = 'Plan\n\nend\n'
const copy = packChange({ from: 5, to: 5, insert: 'one two' }, before)

test.each([
  ['nothing was saved since', before, 'Plan\none two\nend\n'],
  ['a part was saved', 'Plan\none \nend\n', 'Plan\none two\nend\n'],
  ['more was saved', 'Plan\none two three\nend\n', 'Plan\none two three\nend\n'],
  ['all was saved', 'Plan\none two\nend\n', 'Plan\none two\nend\n'],
  ['another program wrote at the same place', 'Plan\nother\nend\n', null],
  ['another program wrote elsewhere', 'Our plan\none \nend\n', null],
])('what a killed program left unsaved has its place if %s', (_case, text, expected) => {
  const { change, fits } = unpackChange(copy, text)
  expect(fits ? text.slice(0, change.from) + change.insert + text.slice(change.to) : null).toBe(expected)
})
