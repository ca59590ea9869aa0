import { expect, test } from 'vitest'
import { matchInSight } from './match-in-sight.ts'

test.each([
  [['near the ', 'match', ' and more'], 'near the match and more'],
  [['a sentence that takes up both of the lines before the ', 'match', ''], '…both of the lines before the match'],
  [
    ['nothing was found in a text that is long enough to be cut'],
    'nothing was found in a text that is long enough to be cut',
  ],
])('%j', (parts, shown) => {
  expect(matchInSight(parts).join('')).toBe(shown)
})
