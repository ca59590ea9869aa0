import { useEffect, useState } from 'react'

const waiting = new Set<() => void>()
let isRunning = false

function runNext(): void {
  const [first] = waiting
  isRunning = first !== undefined
  if (!first) return
  waiting.delete(first)
  first()
  requestIdleCallback(runNext, { timeout: 200 })
}

/** Becomes true once the page has time. So many costly cards are mounted one after another, while the board moves. */
export function useTurn(isWanted: boolean): boolean {
  const [hasTurn, setHasTurn] = useState(false)
  useEffect(() => {
    if (!isWanted || hasTurn) return
    const take = () => setHasTurn(true)
    waiting.add(take)
    if (!isRunning) {
      isRunning = true
      requestIdleCallback(runNext, { timeout: 200 })
    }
    return () => void waiting.delete(take)
  }, [isWanted, hasTurn])
  return hasTurn
}
