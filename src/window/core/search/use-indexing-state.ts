import { useEffect, useState } from 'react'
import { searchController } from './search-controller.ts'

const EVERY = 1000
const EVERY_AT_REST = 5000

type Listener = (length: number) => void

const listeners = new Set<Listener>()
let timer: ReturnType<typeof setTimeout> | undefined

async function ask(): Promise<void> {
  clearTimeout(timer)
  let next = EVERY_AT_REST
  try {
    const length = await searchController.getIndexQueueLength()
    if (length > 0) next = EVERY
    for (const listener of listeners) listener(length)
  } catch (error) {
    console.warn('[indexing] failed to poll indexing state', error)
  }
  clearTimeout(timer)
  if (listeners.size > 0) timer = setTimeout(ask, next)
}

/** Reports how many notes wait for the index, again and again. All listeners share one timer. */
export function followIndexQueue(listener: Listener): () => void {
  listeners.add(listener)
  void ask()
  return () => {
    listeners.delete(listener)
    if (listeners.size === 0) clearTimeout(timer)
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
