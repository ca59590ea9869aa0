import { ChangeSet, Text } from '@codemirror/state'
import { expect, test } from 'vitest'
import { changesBetween, mergeTexts } from '#shared/notes/index.ts'

test.each([
  ['date: 1\n\nmy wo|rds\n\nend', 'date: 22\n\nmy wo|rds\n\nend\nmore'],
  ['a\n- x\n- x\nhere|\nb', '- x\nhere|\n- x\nc'],
  ['|a\nb\nc', '|c\nb\na'],
  ['|', '|a\n'],
  // The cursor waits on the last line, or at the end of the one before new lines.
  ['a\n|', 'a\nnew\n|'],
  ['a|', 'a|\nnew'],
  ['foo\nba|r', 'foo\nbaz\nba|r'],
])('from %j to %j the cursor stays with its words', (before, after) => {
  const [old, next] = [before.replace('|', ''), after.replace('|', '')]
  const changes = ChangeSet.of(changesBetween(old, next), old.length)
  expect(changes.apply(Text.of(old.split('\n'))).toString()).toBe(next)
  expect(changes.mapPos(before.indexOf('|'))).toBe(after.indexOf('|'))
})

test.each([
  ['a b', 'a b more', 'a b\nnew', 'a b more\nnew'],
  ['a b\nend', 'a c\nend', 'top\na b\nend!', 'top\na c\nend!'],
  ['a b', 'x', 'a b\nnew', 'x\nnew'],
  ['a b', 'a c', 'a d', 'a c\n\na d'],
  ['a b', 'a b more', 'a bs', 'a bs more'],
  ['mend the bike', 'mend the bike now', 'sell the car', 'mend the bike now\n\nsell the car'],
  ['a b', 'a b more', '', 'a b more'],
  ['a b', 'a b', 'a', 'a'],
])('what two make of %j, %j and %j, becomes %j', (old, mine, theirs, both) =>
  expect(mergeTexts(old, mine, theirs)).toBe(both),
)
