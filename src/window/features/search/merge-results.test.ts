import { expect, test } from 'vitest'
import { noteRecordFromScan } from '#core/note-files/index.ts'
import type { ContentSearchHit, HybridSearchResult } from '#core/search/index.ts'
import { mergeResults } from './merge-results.ts'

const note = (path: string, modified = new Date()) =>
  noteRecordFromScan({ path, name: path, created: modified, modified, isDirectory: false })
const hit = (path: string, rank: number, isTogether = false): ContentSearchHit => ({
  path,
  title: path,
  snippet: '',
  rank,
  isTogether,
})
const ranked = (path: string, source: HybridSearchResult['source'], score = 1) => ({
  path,
  title: path,
  snippet: '',
  score,
  source,
})

const merge = (content: ContentSearchHit[], found: HybridSearchResult[] = []) => {
  const find = (path: string) => note(path, path.startsWith('idle') ? new Date(0) : undefined)
  const lookup = { find, passes: (path: string) => path !== 'filtered' }
  const { byWords, byMeaning } = mergeResults({ fuzzy: [note('named')], content, ranked: found }, lookup)
  return [byWords, byMeaning].map((hits) => hits.map(({ path }) => path))
}

test('an idle note comes later, unless the words stand together in it', () => {
  const content = [
    hit('idle together', -2, true),
    hit('named', -9),
    hit('idle', -8),
    hit('fresh', -5),
    hit('filtered', -4),
  ]
  expect(merge(content)).toEqual([['idle together', 'fresh', 'idle'], []])
})

test('the eight best by words and meaning take the place of ten matches once the model has answered', () => {
  const content = Array.from({ length: 12 }, (_, at) => hit(`${at}`, at - 20))
  const byWords = (score: number) => content.map(({ path }) => ranked(path, 'fts', score)).toReversed()
  expect(merge(content, byWords(0))).toEqual([['0', '1', '2', '3', '4', '5', '6', '7', '8', '9'], []])
  const best = ['11', '10', '9', '8', '7', '6', '5', '4']
  expect(merge(content, byWords(1))).toEqual([best, []])
  const found = [ranked('named', 'both'), ranked('idle', 'semantic'), ranked('filtered', 'semantic'), ...byWords(1)]
  expect(merge(content, found)).toEqual([best.slice(0, 7), ['idle']])
})
