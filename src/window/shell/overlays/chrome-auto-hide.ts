import { useEffect } from 'react'
import { create } from 'zustand'

interface ChromeAutoHide {
  hidden: boolean
  setHidden(hidden: boolean): void
}

/** Whether the phone's bars are hidden while the user reads. */
export const chromeAutoHideStore = create<ChromeAutoHide>((set) => ({
  hidden: false,
  setHidden: (hidden) => set({ hidden }),
}))

const CHROME_AUTO_HIDE_THRESHOLD_PX = 8

/** Returns a scroll listener that calls `onTurn` with the direction of quick scrolling, at most once for each frame. */
export function watchScrolling(onTurn: (isDown: boolean) => void, nextFrame: (work: () => void) => void) {
  let last = 0
  let isWaiting = false
  return ({ target }: { target: unknown }) => {
    const offset = (target as { scrollTop?: unknown } | null)?.scrollTop
    if (isWaiting || typeof offset !== 'number') return
    isWaiting = true
    nextFrame(() => {
      isWaiting = false
      const moved = offset - last
      last = offset
      if (Math.abs(moved) > CHROME_AUTO_HIDE_THRESHOLD_PX) onTurn(moved > 0)
    })
  }
}

/** Hides the phone's bars while the reader scrolls down, and brings them back on the way up. */
export function useChromeAutoHide(): void {
  useEffect(() => {
    let frame = 0
    const watch = watchScrolling(
      chromeAutoHideStore.getState().setHidden,
      (work) => (frame = requestAnimationFrame(work)),
    )
    document.addEventListener('scroll', watch, true)
    return () => {
      document.removeEventListener('scroll', watch, true)
      cancelAnimationFrame(frame)
    }
  }, [])
}
