import { useEffect, useState } from 'react'
import { searchController } from './search-controller.ts'

const EVERY = 1000

type Listener = (length: number) => void

const listeners = new Set<Listener>()
let timer: ReturnType<typeof setInterval> | undefined

const ask = () =>
  void searchController.getIndexQueueLength().then(
    (length) => listeners.forEach((listener) => listener(length)),
    (error: unknown) => console.warn('[indexing] failed to poll indexing state', error),
  )

/** Reports how many notes wait for the index, again and again. All listeners share one timer. */
export function followIndexQueue(listener: Listener): () => void {
  listeners.add(listener)
  timer ??= setInterval(ask, EVERY)
  ask()
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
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
