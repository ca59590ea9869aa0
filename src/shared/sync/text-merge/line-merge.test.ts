import { expect, test } from 'vitest'
import { computeLineHunks, mergeTextThreeWay } from './line-merge.ts'

const lines = (text: string) => text.replaceAll(' ', '\n')

test.each([
  ['different lines', 'a b c ', 'a B c ', 'A b c ', 'A B c '],
  ['neighbouring lines', 'a b ', 'a B ', 'A b ', 'A B '],
  ['an insertion where the other side deleted', 'a b c d ', 'a d ', 'a X b c d ', 'a X d '],
  ['the same line', 'a b ', 'a x ', 'a y ', null],
  ['one line changed alike', 'a b c ', 'a x c ', 'a x c d ', null],
  ['insertions at one place', 'a b ', 'a x b ', 'a y b ', null],
  ['an insertion within what the other side deleted', 'a b c d ', 'a d ', 'a b X c d ', null],
  ['a last line break', 'a b', 'a b ', 'a c', 'a c'],
  ['a text and an empty one without an ancestor', '', '', 'a ', 'a '],
  ['two texts without an ancestor', '', 'a ', 'b ', null],
  ['equal texts', 'a ', 'b ', 'b ', 'b '],
  ['lines added at both ends', 'a b', 'x a b', 'a b y', 'x a b y'],
  ['line ends of Windows', 'a\r b\r ', 'a\r B\r ', 'A\r b\r ', 'A\r B\r '],
])('Merging the lines of %s', (_name, ancestor, local, remote, expected) => {
  const outcome = expected === null ? { merged: false, content: '' } : { merged: true, content: lines(expected) }
  expect(mergeTextThreeWay(lines(ancestor), lines(local), lines(remote))).toEqual(outcome)
})

test('A text that shares nothing with its ancestor is one change, found at once', () => {
  const text = (word: string) => Array.from({ length: 30_000 }, (_, index) => `${word}${index}\n`).join('')
  expect(computeLineHunks(text('a'), text('b'))).toMatchObject([{ start: 0, end: 30_000 }])
  expect(computeLineHunks(text('a'), `first\n${text('a')}last\n`)).toHaveLength(2)
  const huge = text('a') + text('b')
  expect(mergeTextThreeWay(huge, huge, 'short')).toEqual({ merged: true, content: 'short' })
})
