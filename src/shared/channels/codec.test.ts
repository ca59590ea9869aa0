import { expect, test } from 'vitest'
import { decode, encode } from './codec.ts'

const many = <Entry>(entry: (at: number) => Entry) => Array.from({ length: 300 }, (_, at) => entry(at))
const paths = (first: unknown, last = '') => [
  first,
  ...Array.from({ length: 9999 }, (_, at) => `/v/ملاحظة ${at}.md`),
  last,
]
const odd = [-0, Number.NaN, 1.5, Infinity]

test.each<[string, unknown[]]>([
  [
    'rows',
    many((at) => ({
      id: at,
      odd: odd[at % 4],
      path: `/v/${at}.md`,
      pin: at % 2 ? null : 'inbox',
      maybe: at % 3 ? at : null,
    })),
  ],
  [
    'dates, marks and bytes',
    many((at) => ({
      day: new Date(at * 1e10),
      seen: at ? new Date(at) : undefined,
      text: '\u0001r',
      bytes: Uint8Array.of(at % 9),
    })),
  ],
  ['records in records', many((at) => ({ inner: { times: [at] }, list: [{ at }] }))],
  ['one with a field more', many((at) => ({ at, ...(at === 150 && { protected: true }) }))],
  ['one with a field less', many((at) => (at === 299 ? { at } : { at, more: 1 }))],
  ['one that is no record', many((at) => (at === 7 ? null : { at }))],
  ['records without fields', many(() => ({}))],
  ['a field with a dangerous name', many((at) => JSON.parse(`{"__proto__": {"at": ${at}}}`))],
  ['paths', paths('\uFEFF\u0001u')],
  ['paths, one with a line break', paths('a', 'b\nc')],
  ['paths, one with half a character', paths('\uD83D')],
])('a long list arrives as it was sent: %s', (_name, list) => {
  const { text, frames } = encode(list)
  expect(
    decode(
      text,
      frames.map((frame) => frame.slice().buffer),
    ),
  ).toStrictEqual(list)
})
