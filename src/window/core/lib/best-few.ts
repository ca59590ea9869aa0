export interface BestFew<Entry> {
  readonly entries: Entry[]
  /** How many there were to choose from. */
  readonly total: number
  take(entry: Entry): void
}

/** The first few of a long list in an order, without sorting all of it. Equal entries stay as they came. */
export function createBestFew<Entry>(limit: number, compare: (one: Entry, other: Entry) => number): BestFew<Entry> {
  const entries: Entry[] = []
  let total = 0
  return {
    entries,
    get total() {
      return total
    },
    take(entry) {
      total++
      if (entries.length === limit && compare(entries[limit - 1]!, entry) <= 0) return
      entries.splice(entries.findLastIndex((other) => compare(other, entry) <= 0) + 1, 0, entry)
      if (entries.length > limit) entries.pop()
    },
  }
}
