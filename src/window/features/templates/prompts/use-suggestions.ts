import Fuse from 'fuse.js'
import { useMemo } from 'react'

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
export function useSuggestions({ items, displayItems, limit }: SuggesterItems, words: string): Suggestion[] {
  const all = useMemo(
    () => displayItems.map((display, index) => ({ display, value: items[index], index })),
    [items, displayItems],
  )
  const fuse = useMemo(() => new Fuse(all, { keys: ['display'], threshold: 0.4, ignoreLocation: true }), [all])
  const wanted = words.trim()
  const found = wanted ? fuse.search(wanted).map(({ item }) => item) : all
  return limit ? found.slice(0, limit) : found
}
