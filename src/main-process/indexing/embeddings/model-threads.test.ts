import { expect, test } from 'vitest'
import { countSpareThreads } from './model-threads.ts'

test.each([
  ['half of an idle machine', { own: 2, load: 0, processors: 8 }, 4],
  ['what the model itself uses is no load', { own: 4, load: 4.2, processors: 8 }, 4],
  ['what others leave', { own: 2, load: 7, processors: 8 }, 3],
  ['two on a busy machine', { own: 4, load: 20, processors: 8 }, 2],
  ['two on a small one', { own: 2, load: 0, processors: 2 }, 2],
])('%s', (_, { own, load, processors }, threads) => {
  expect(countSpareThreads(own, load, processors)).toBe(threads)
})
