import { useEffect, useState } from 'react'
import { findAppBridge } from '../runtime/bridge.ts'

const EVERY = 1000

/** Notes that wait for the index. */
export const getIndexQueueLength = async (): Promise<number> => (await findAppBridge()?.getIndexQueueLength?.()) ?? 0

/** How far the index has come with the open vault. */
export function useIndexingState() {
  const [state, setState] = useState({ remaining: 0, total: 0 })
  useEffect(() => {
    const ask = () =>
      void getIndexQueueLength().then(
        (remaining) => setState(({ total }) => ({ remaining, total: remaining && Math.max(total, remaining) })),
        (error: unknown) => console.warn('[indexing] failed to ask for the queue length', error),
      )
    ask()
    const timer = setInterval(ask, EVERY)
    return () => clearInterval(timer)
  }, [])
  return { ...state, isIndexing: state.remaining > 0 }
}
