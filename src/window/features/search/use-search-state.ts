import { useEffect, useLayoutEffect, useReducer, useState } from 'react'
import type { NoteRecord } from '#core/note-files/index.ts'
import { comingNames } from '#core/note-files/new-files.ts'
import { holdKeysWhile } from '#core/focus/typed-ahead.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { createNameMatcher, FEW_GUESSES, isNamedSo, type FoundNames } from '#core/search/name-matcher.ts'
import { isSearchFilterActive, noteFilterOf, searchController, useDebouncedAsync } from '#core/search/index.ts'
import { useSetting } from '#core/settings/index.ts'
import { appStore, findNote } from '#core/workspace/index.ts'
import { idleLast, MOST_CONTENT, MOST_RANKED } from './merge-results.ts'
import { createSearchState, isLongEnough, searchStep, type SearchEvent, type SearchState } from './search-state.ts'
import { usePassingNotes, type PassingNotes } from './use-search.ts'

const MOST_BY_NAME = 20
const MOST_AT_START = 10

function firstNotes({ notes, passes }: PassingNotes): NoteRecord[] {
  const first: NoteRecord[] = []
  for (const note of notes) {
    if (first.length === MOST_AT_START) break
    if (!note.isDirectory && passes(note)) first.push(note)
  }
  return idleLast(first)
}

/** The state of the search window. For each question this asks for names, words and meaning, and passes on the answers. */
export function useSearchState(): [state: SearchState, tell: (event: SearchEvent) => void, isSearching: boolean] {
  const [state, tell] = useReducer(searchStep, undefined, createSearchState)
  const { question, names, press } = state
  const { query, filter } = question
  const passing = usePassingNotes(filter)
  const [isSemanticOn] = useSetting('ai.semanticSearch')
  const [findNames] = useState(createNameMatcher)
  const isComing = comingNames((names) => query.trim() !== '' && names.some((name) => isNamedSo(name, query)))

  // Before the next frame, so that the window opens with its first notes.
  useLayoutEffect(() => {
    const { notes, passes, pathPasses } = passing
    const lookup = { find: (path: string) => findNote(notes, path), passes: pathPasses }
    const answer = (found: FoundNames) =>
      tell({ type: 'names', question, ...found, lookup, hasNotes: notes.length > 0, isComing })
    if (!query.trim()) return answer({ found: firstNotes(passing), guesses: [] })
    let isWanted = true
    const root = appStore.getState().vaultPath ?? ''
    void findNames({ notes, root, words: query, limit: MOST_BY_NAME, passes, isWanted: () => isWanted }).then(
      ({ found, guesses }) => isWanted && answer({ found, guesses: idleLast(guesses) }),
    )
    return () => void (isWanted = false)
  }, [findNames, question, query, passing, isComing])

  const idleAfterDays = useSetting('files.lifecycleThresholdDays')[0] || undefined
  const getFilter = () => (isSearchFilterActive(filter) ? noteFilterOf(filter, idleAfterDays) : undefined)
  const { loading } = useDebouncedAsync(
    async () => {
      const hits = await searchController.searchContent(query, MOST_CONTENT, null, getFilter())
      searchController.searchPerformed(hits.length)
      tell({ type: 'words', question, hits })
    },
    [question],
    {
      delay: 150,
      skip: !isLongEnough('words', question),
      onError: (error) => {
        console.error('[Search] Content search error:', error)
        tell({ type: 'words', question })
      },
    },
  )
  useDebouncedAsync(
    async () => {
      // Those that are found by name, too, stand above already.
      const limit = MOST_RANKED + names.found.length + Math.min(names.guesses.length, FEW_GUESSES)
      const hits = isSemanticOn ? await searchController.semanticSearch(query, limit, getFilter()) : []
      tell({ type: 'meaning', question, hits })
    },
    [question],
    {
      delay: 300,
      skip: !isLongEnough('meaning', question),
      onError: (error) => {
        console.error('[Search] Semantic search error:', error)
        tell({ type: 'meaning', question })
      },
    },
  )
  useEffect(() => findAppBridge()?.onIndexingComplete?.(() => tell({ type: 'indexed' })), [])

  // What is typed after an Enter that waits is for the note.
  useEffect(() => {
    if (!press) return
    let end = () => {}
    holdKeysWhile(new Promise<void>((resolve) => (end = resolve)))
    return () => end()
  }, [press])
  return [state, tell, loading]
}
