import { useEffect, useState } from 'react'
import { searchController } from './search-controller.ts'

const EVERY = 1000

/** Reports how many notes wait for the index, again and again. */
export function followIndexQueue(report: (length: number) => void): () => void {
  const ask = () =>
    searchController
      .getIndexQueueLength()
      .then(report, (error) => console.warn('[indexing] failed to poll indexing state', error))
  void ask()
  const timer = setInterval(ask, EVERY)
  return () => clearInterval(timer)
}

/** How far the index has come with the open vault. */
export function useIndexingState() {
  const [state, setState] = useState({ remaining: 0, total: 0 })
  useEffect(
    () =>
      followIndexQueue((remaining) =>
        setState((old) => {
          if (old.remaining === remaining) return old
          return { remaining, total: remaining && Math.max(old.total, remaining) }
        }),
      ),
    [],
  )
  return { ...state, isIndexing: state.remaining > 0 }
}
