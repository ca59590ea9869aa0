import { useEffect, useState } from 'react'
import { findAppBridge } from '#core/runtime/bridge.ts'

/** In milliseconds. */
const REST = 2500

/** The browser lets go of the screen whenever the page is hidden, and refuses while it is. */
async function keepScreenOn(): Promise<WakeLockSentinel | null> {
  try {
    return await navigator.wakeLock.request('screen')
  } catch {
    return null
  }
}

/** While others look at the screen, it stays on, and no notice shows them what is private. */
export function useAudience(): void {
  useEffect(() => {
    const tell = (isPresenting: boolean) => void findAppBridge()?.setPresenting?.(isPresenting)
    let lock = keepScreenOn()
    const renew = () => void (lock = keepScreenOn())
    tell(true)
    document.addEventListener('visibilitychange', renew)
    return () => {
      document.removeEventListener('visibilitychange', renew)
      tell(false)
      void lock.then((held) => held?.release())
    }
  }, [])
}

/** Returns whether the mouse has moved or pressed just now. */
export function useMouseMoves(): boolean {
  const [isMoving, setMoving] = useState(true)
  useEffect(() => {
    let timer: number | undefined
    const move = () => {
      clearTimeout(timer)
      timer = window.setTimeout(() => setMoving(false), REST)
      setMoving(true)
    }
    move()
    for (const event of ['pointermove', 'pointerdown']) addEventListener(event, move)
    return () => {
      clearTimeout(timer)
      for (const event of ['pointermove', 'pointerdown']) removeEventListener(event, move)
    }
  }, [])
  return isMoving
}
