import { useEffect, useState } from 'react'

const waiting = new Set<() => void>()
let isRunning = false

let isHeld = false

function runNext(): void {
  const [first] = waiting
  isRunning = first !== undefined && !isHeld
  if (!first || isHeld) return
  waiting.delete(first)
  first()
  requestIdleCallback(runNext, { timeout: 200 })
}

function run(): void {
  if (isRunning) return
  isRunning = true
  requestIdleCallback(runNext, { timeout: 200 })
}

/** While a board moves, no other work gets a turn. */
export function holdTurns(isMoving: boolean): void {
  isHeld = isMoving
  if (!isMoving) run()
}

/** Becomes true once the page has time, for one costly card after another. */
export function useTurn(): boolean {
  const [hasTurn, setHasTurn] = useState(false)
  useEffect(() => {
    if (hasTurn) return
    const take = () => setHasTurn(true)
    waiting.add(take)
    run()
    return () => void waiting.delete(take)
  }, [hasTurn])
  return hasTurn
}
