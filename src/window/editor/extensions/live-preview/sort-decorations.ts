import type { Range } from '@codemirror/state'
import type { Decoration } from '@codemirror/view'
import type { PendingDecoration } from './line-context.ts'

export interface SortedDecorations {
  decorations: Range<Decoration>[]
  atomic: Range<Decoration>[]
}

/** Sorts decorations. If hiding ranges or widgets overlap, only the most important or the first one stays. */
export function sortDecorations(pending: readonly PendingDecoration[]): SortedDecorations {
  const sorted = pending.toSorted((a, b) => a.from - b.from || a.to - b.to || b.priority - a.priority)
  const ranges: Range<Decoration>[] = []
  const atomic: Range<Decoration>[] = []
  let lastFrom = -1
  let lastTo = -1
  for (const entry of sorted) {
    const { from, to, decoration } = entry
    if (from < to && !entry.overlap) {
      if (from < lastTo && to > lastFrom) continue
      lastFrom = from
      lastTo = to
    }
    try {
      const range = decoration.range(from, to)
      ranges.push(range)
      if (entry.atomic && from < to) atomic.push(range)
    } catch (error) {
      console.warn('Decoration error:', error, { from, to })
    }
  }
  return { decorations: ranges, atomic }
}
