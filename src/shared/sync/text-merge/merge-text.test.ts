import { expect, test } from 'vitest'
import { mergeText, mergeTextBytes } from './merge-text.ts'

/** Enough time on a busy machine, so that the difference is always the shortest. */
const merge = (base: string, local: string, remote: string) => mergeText(base, local, remote, 10)

const NOTE = '# Plan\n\nBuy milk and bread.\n\nCall Ada on Monday.\n'

test.each([
  [
    'different paragraphs',
    NOTE,
    NOTE.replace('milk', 'oat milk'),
    NOTE.replace('Monday', 'Friday'),
    NOTE.replace('milk', 'oat milk').replace('Monday', 'Friday'),
  ],
  ['the same word', NOTE, NOTE.replace('milk', 'tea'), NOTE.replace('milk', 'coffee'), null],
  [
    'one change on both sides',
    NOTE,
    NOTE.replace('milk', 'tea'),
    `${NOTE.replace('milk', 'tea')}End`,
    `${NOTE.replace('milk', 'tea')}End`,
  ],
  ['different texts at the same place', 'a b', 'a x b', 'a y b', null],
  ['text at the end of what the other side deleted', 'one two', 'one', 'one two!', null],
  ['neighbouring words', 'a,b', 'x,b', 'a,y', 'x,y'],
  ['replaced ranges that touch', '!?', '.?', '!;', '.;'],
  ['an emoji of several characters', '👩‍👩‍👧 a b', '👩‍👩‍👦 a b', '👩‍👩‍👧 a c', '👩‍👩‍👦 a c'],
  ['two emojis that share characters', '👩‍👩‍👧', '👩‍👩‍👦', '👩‍👧‍👧', null],
  ['line ends of Windows', 'a\r\nb\r\n', 'x\r\nb\r\n', 'a\r\nb\r\nc', 'x\r\nb\r\nc'],
  ['a form feed', 'a\f b', 'x\f b', 'a\f y', null],
])('Merging %s', (_name, base, local, remote, merged) => {
  expect(merge(base, local, remote)).toBe(merged)
  expect(merge(base, remote, local)).toBe(merged)
})

test('What is too large is not merged, unless one side is unchanged', () => {
  const long = 'a '.repeat(13_000)
  expect(merge(long, `x${long}`, `${long}y`)).toBeNull()
  expect(merge(long, `x${long}`, long)).toBe(`x${long}`)
  expect(merge('', 'a'.repeat(256 * 1024 + 1), '')).toBeNull()
})

test('Files are merged as they are written, and only if they are text', () => {
  const bytes = (text: string) => new TextEncoder().encode(text)
  expect(mergeTextBytes(bytes('\uFEFFa b'), bytes('\uFEFFx b'), bytes('\uFEFFa y'))).toEqual(bytes('\uFEFFx y'))
  expect(mergeTextBytes(bytes('a'), Uint8Array.of(0xff), bytes('b'))).toBeNull()
})
