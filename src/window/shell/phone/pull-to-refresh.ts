import { useEffect, useEffectEvent, useState, type RefObject } from 'react'
import { hapticMedium, isNativeMobile } from '#core/platform/index.ts'

export interface PullOptions {
  threshold?: number
  /** How much further than the content the finger goes. */
  resistance?: number
  onRefresh(): unknown
}

/** How far the content follows a finger that has gone down so many pixels. */
export const pullDistanceOf = (down: number, threshold: number, resistance: number): number =>
  Math.min(Math.max(0, down) / resistance, threshold * 1.5)

/** Pulling a list down beyond its top refreshes it, on phones only. */
export function usePullToRefresh(container: RefObject<HTMLElement | null>, options: PullOptions) {
  const { threshold = 64, resistance = 2.2 } = options
  const [pullDistance, setPullDistance] = useState(0)
  const [refreshing, setRefreshing] = useState(false)
  const refresh = useEffectEvent(async () => options.onRefresh())

  useEffect(() => {
    const list = container.current
    if (!list || !isNativeMobile()) return
    let from: number | null = null
    let distance = 0
    let isTapped = false
    let isRefreshing = false
    const stop = new AbortController()
    const { signal } = stop
    const pullTo = (next: number) => setPullDistance((distance = next))

    function start({ touches }: TouchEvent) {
      from = !isRefreshing && list!.scrollTop <= 0 ? touches[0]!.clientY : null
      isTapped = false
    }
    function move(event: TouchEvent) {
      if (from === null || isRefreshing) return
      const down = event.touches[0]!.clientY - from
      if (down > 0 && event.cancelable) event.preventDefault()
      pullTo(pullDistanceOf(down, threshold, resistance))
      if (distance < threshold || isTapped) return
      isTapped = true
      void hapticMedium()
    }
    async function end() {
      from = null
      if (isRefreshing) return
      if (distance < threshold) return pullTo(0)
      isRefreshing = true
      setRefreshing(true)
      pullTo(threshold)
      await refresh().catch((error) => console.error('[usePullToRefresh] refresh failed:', error))
      isRefreshing = false
      setRefreshing(false)
      pullTo(0)
    }
    list.addEventListener('touchstart', start, { signal, passive: true })
    list.addEventListener('touchmove', move, { signal, passive: false })
    list.addEventListener('touchend', () => void end(), { signal })
    list.addEventListener('touchcancel', () => void end(), { signal })
    return () => stop.abort()
  }, [container, threshold, resistance])
  return { pullDistance, refreshing, threshold }
}
