import { expect, test } from 'vitest'
import { isInsideBackticks, isStructuralLine } from './prose.ts'

test('structure is told from sentences', () => {
  const structural = [
    '  ',
    'Pay @task:Ab3',
    'x created:2024-05-01T10:00',
    '[a b]: https://x.org',
    '<div class="a">',
    '</p >',
  ]
  const sentences = [
    'Pay @task',
    'created:2024-05-01',
    '[]: x',
    '[a] b',
    'see [a]:b',
    '< 5 and > 3',
    'a <b>bold</b> word',
  ]
  expect([structural.filter(isStructuralLine), sentences.filter(isStructuralLine)]).toEqual([structural, []])
})

test('inline code is bounded by single or double backticks', () => {
  const line = 'a `b` c ``d ` e`` f'
  const inside = [...'abcdef'].filter((letter) => isInsideBackticks(line, line.indexOf(letter)))
  expect(inside).toEqual(['b', 'd', 'e'])
})
