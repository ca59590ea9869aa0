import { useMemo } from 'react'
import { createListSearch, type ListMatches } from '#core/search/list-search.ts'
import { isNamedSo } from '#core/search/name-matcher.ts'

export interface SuggesterItems {
  items: readonly unknown[]
  displayItems: readonly string[]
  limit?: number
}

export interface Suggestion {
  display: string
  value: unknown
  index: number
}

/** The items whose texts are like the words, the best first; without words all of them in their order. */
export function useSuggestions({ items, displayItems, limit }: SuggesterItems, words: string): ListMatches<Suggestion> {
  const all = useMemo(
    () => displayItems.map((display, index) => ({ display, value: items[index], index })),
    [items, displayItems],
  )
  const search = useMemo(
    () => createListSearch(all, ['display'], ({ display }, typed) => isNamedSo(display, typed)),
    [all],
  )
  const found = useMemo(() => search(words), [search, words])
  return limit ? { ...found, items: found.items.slice(0, limit) } : found
}
