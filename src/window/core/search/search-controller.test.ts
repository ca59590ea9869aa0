import { expect, test, vi } from 'vitest'
import type { FindInFilesResult } from '#shared/channels/search.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { emptyFindResult } from './empty-find-result.ts'
import { findInFilesStore } from './find-in-files-panel.ts'
import { createSearchController } from './search-controller.ts'

const request = { query: 'x', caseSensitive: false, useRegex: false, filePaths: ['/v/a.md'] }

test('a search that fails finds nothing, and one without words asks nobody', async () => {
  const complain = vi.spyOn(console, 'error').mockImplementation(() => {})
  const query = vi.fn(async () => Promise.reject(new Error('disk')))
  const semanticSearch = vi.fn(async () => Promise.reject(new Error('model')))
  const search = createSearchController({ db: { query } as unknown as RuntimeDatabase, semanticSearch })
  expect([await search.searchContent('  '), await search.semanticSearch(' ')]).toEqual([[], []])
  expect([query, semanticSearch].map(({ mock }) => mock.calls.length)).toEqual([0, 0])
  expect([await search.searchContent('x'), await search.semanticSearch(' x ')]).toEqual([[], []])
  expect(semanticSearch).toHaveBeenCalledWith('x', 5, undefined)
  expect(complain.mock.calls.map(([text]) => text)).toEqual([
    '[SearchContentService] content search failed:',
    '[SemanticSearchService] semantic search failed:',
  ])
  complain.mockRestore()
})

test('a search in the panel that was replaced leaves the panel to its successor', async () => {
  const answers: ((result: FindInFilesResult) => void)[] = []
  const track = vi.fn(() => true)
  const search = createSearchController({
    findInFiles: () => new Promise((resolve) => answers.push(resolve)),
    track,
  })
  const [old, next] = [new AbortController(), new AbortController()]
  const first = search.runFindInFilesPanelSearch(request, old.signal)
  old.abort()
  const second = search.runFindInFilesPanelSearch(request, next.signal)
  answers[0]!({ ...emptyFindResult(), totalMatches: 1 })
  expect(await first).toBeNull()
  expect(findInFilesStore.getState()).toMatchObject({ isSearching: true, result: null })
  answers[1]!({ ...emptyFindResult(), totalMatches: 2 })
  expect(await second).toMatchObject({ totalMatches: 2 })
  expect(findInFilesStore.getState()).toMatchObject({ isSearching: false, result: { totalMatches: 2 } })
  expect(await search.runFindInFilesPanelSearch({ ...request, query: '  ' })).toBeNull()
  expect(findInFilesStore.getState().result).toBeNull()
  expect(track.mock.calls).toEqual([['find_in_files_used']])
})
