import { expect, test } from 'vitest'
import { collapseUnchangedLines, diffLines } from './line-diff.ts'

const SIGNS = { equal: ' ', delete: '-', insert: '+' }

/** Such as " 1/1 a" or "…6". */
const shown = (before: string | null, after: string | null, context?: number) =>
  collapseUnchangedLines(diffLines(before, after).rows, context).map(
    ({ operation, content, oldLine = '', newLine = '', omitted }) =>
      omitted ? `…${omitted}` : `${SIGNS[operation]}${oldLine}/${newLine} ${content}`,
  )

const numbers = (count: number) => Array.from({ length: count }, (_, index) => `line ${index + 1}`)

test.each<[string, string | null, string | null, string[], number?]>([
  ['nothing', null, '', []],
  ['a line break at the end', 'a', 'a\n', [' 1/1 a']],
  ['a new text', '', 'a\n\nb', ['+/1 a', '+/2 ', '+/3 b']],
  ['line ends of Windows', 'a\r\nb', 'a\nb', ['-1/ a\r', '+/1 a', ' 2/2 b']],
  ['repeated lines', 'a\na\nb', 'a\nb', [' 1/1 a', '-2/ a', ' 3/2 b']],
  ['two changes', 'a\nb\nc\nd', 'x\nb\nc\ny\nz', ['-1/ a', '+/1 x', ' 2/2 b', ' 3/3 c', '-4/ d', '+/4 y', '+/5 z']],
  ['equal texts', 'a\nb', 'a\nb', ['…2']],
  ['lines without context', 'a\nb\nx\nc', 'a\nb\ny\nc', ['…2', '-3/ x', '+/3 y', ' 4/4 c'], 0],
])('comparing %s', (_name, before, after, rows, context) => expect(shown(before, after, context)).toEqual(rows))

test('unchanged lines are folded, but for three next to a change', () => {
  const lines = numbers(20)
  const before = lines.join('\n')
  expect(shown(before, before.replace('line 10', 'new'))).toEqual([
    '…6',
    ...[7, 8, 9].map((line) => ` ${line}/${line} line ${line}`),
    '-10/ line 10',
    '+/10 new',
    ...[11, 12, 13].map((line) => ` ${line}/${line} line ${line}`),
    '…7',
  ])
  const between = (count: number) =>
    shown(`a\n${lines.slice(0, count).join('\n')}\nb`, `x\n${lines.slice(0, count).join('\n')}\ny`)
  expect([between(7), between(8)].map((rows) => rows.filter((row) => row.startsWith('…')))).toEqual([[], ['…2']])
})
