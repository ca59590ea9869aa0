import { expect, test } from 'vitest'
import { columnOrder } from './column-order.ts'

test.each([
  ['numbers', 'en-US', ['', '-10', '−5', '.5', '1.05', '1.3', '1.5', '1,200', '$ 1,500.50']],
  ['numbers with a comma', 'de', ['1,05 €', '1,3 €', '12 %', '1.200', "1'500,5"]],
  ['what other cells tell of a number', 'en-US', ['1,234', '1,5', '2']],
  ['chapters', 'en-US', ['1.2', '1.9', '1.10']],
  ['deeper chapters', 'en-US', ['1.2.9', '1.2.10', '1.3']],
  ['dates of all kinds', 'fr', ['2019-12-31', '3.1.2020', '02/02/2020', '1er mars 2020', 'Apr 5, 2020', '24.12.20']],
  ['day first, as the language has it', 'en-GB', ['02/01/2026', '01/02/2026']],
  ['month first, as the language has it', 'en-US', ['01/02/2026', '02/01/2026']],
  ['day first, as another cell tells', 'en-US', ['02/01/2026', '01/02/2026', '13/02/2026']],
  ['days without a year', 'de', ['5.1.', '24.1.', '3.12.']],
  ['words', 'en-US', ['', '5', 'item 2', 'Item 10']],
])('%s are ordered (%s)', (_kind, language, ordered) => {
  const texts = [...ordered].reverse()
  expect(texts.sort(columnOrder(texts, language))).toEqual(ordered)
})
