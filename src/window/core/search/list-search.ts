import Fuse, { type FuseOptionKey } from 'fuse.js'
import { once } from '../lib/once.ts'

export interface ListMatches<Item> {
  /** The best ones first. */
  items: readonly Item[]
  /** None has the typed words: these only look alike. */
  areGuesses: boolean
}

/** Returns a search for short lists. `fits` says whether an item has all typed words. Without words, it returns all items. */
export function createListSearch<Item>(
  all: readonly Item[],
  keys: FuseOptionKey<Item>[],
  fits: (item: Item, words: string) => boolean,
): (words: string) => ListMatches<Item> {
  const fuse = once(() => new Fuse(all, { keys, threshold: 0.4, ignoreLocation: true }))
  return (typed) => {
    const words = typed.trim()
    if (!words) return { items: all, areGuesses: false }
    const alike = fuse()
      .search(words)
      .map(({ item }) => item)
    const found = all.filter((item) => fits(item, words))
    if (!found.length) return { items: alike, areGuesses: true }
    const places = new Map(alike.map((item, place) => [item, place]))
    const placeOf = (item: Item) => places.get(item) ?? all.length
    return { items: found.toSorted((one, other) => placeOf(one) - placeOf(other)), areGuesses: false }
  }
}
