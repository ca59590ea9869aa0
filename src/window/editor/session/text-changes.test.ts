import { ChangeSet, Text } from '@codemirror/state'
import { expect, test } from 'vitest'
import { changesBetween } from '#shared/notes/index.ts'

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
