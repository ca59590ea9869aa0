import { useEffect, useEffectEvent } from 'react'
import { hapticLight, hapticMedium, isNativeMobile } from '#core/platform/index.ts'

/** Elements that handle touch themselves. */
const GESTURE_AREAS = [
  '[data-fab-drag]',
  '[data-excalidraw-active-area]',
  '[data-brainstorm-active-area]',
  '[data-sync-pull-to-refresh]',
  '.cm-editor',
].join()

interface Touching {
  target: unknown
  touches: ArrayLike<{ clientX: number; clientY: number }>
}

/** Recognises one gesture, at most once for each touch. */
export interface GestureTracker {
  start(event: Touching): void
  move(event: Touching): void
  end(): void
}

const asElement = (target: unknown) =>
  typeof (target as Element | null)?.closest === 'function' ? (target as Element) : null
const isTaken = (target: unknown) => Boolean(asElement(target)?.closest(GESTURE_AREAS))

function followFinger(
  canStart: (target: unknown) => boolean,
  move: (right: number, down: number) => 'goes on' | 'is over',
): GestureTracker {
  let from: { clientX: number; clientY: number } | undefined
  return {
    start: ({ target, touches }) => void (from = !isTaken(target) && canStart(target) ? touches[0] : undefined),
    move({ touches }) {
      const now = touches[0]
      if (from && now && move(now.clientX - from.clientX, now.clientY - from.clientY) === 'is over') from = undefined
    },
    end: () => void (from = undefined),
  }
}

export interface SwipeOptions {
  triggerPx?: number
  maxVerticalDriftPx?: number
  onTrigger(): void
}

export function trackSwipe(direction: 'left' | 'right', options: SwipeOptions): GestureTracker {
  const { triggerPx = 80, maxVerticalDriftPx = 40, onTrigger } = options
  return followFinger(
    () => true,
    (right, down) => {
      if (Math.abs(down) > maxVerticalDriftPx) return 'is over'
      if ((direction === 'right' ? right : -right) < triggerPx) return 'goes on'
      onTrigger()
      return 'is over'
    },
  )
}

/** Pulling down counts only if nothing around the finger is scrolled down. */
function isAtTop(target: unknown): boolean {
  for (let element = asElement(target); element; element = element.parentElement) {
    if (element.scrollTop > 0) return false
    if (/auto|scroll/.test(getComputedStyle(element).overflowY)) return true
  }
  return true
}

export const trackPullDown = ({
  triggerPx = 80,
  onTrigger,
}: Pick<SwipeOptions, 'triggerPx' | 'onTrigger'>): GestureTracker =>
  followFinger(isAtTop, (_right, down) => {
    if (down < triggerPx) return 'goes on'
    onTrigger()
    return 'is over'
  })

function useGesture(track: (onTrigger: () => void) => GestureTracker, onTrigger: () => void, enabled = true): void {
  const trigger = useEffectEvent(onTrigger)
  const begin = useEffectEvent(track)
  useEffect(() => {
    if (!enabled || !isNativeMobile()) return
    const gesture = begin(() => trigger())
    const stop = new AbortController()
    const options = { signal: stop.signal, capture: true, passive: true }
    addEventListener('touchstart', gesture.start, options)
    addEventListener('touchmove', gesture.move, options)
    addEventListener('touchend', gesture.end, options)
    addEventListener('touchcancel', gesture.end, options)
    return () => stop.abort()
  }, [enabled])
}

type SwipeProps = SwipeOptions & { enabled?: boolean }

function useSwipe(direction: 'left' | 'right', { enabled, onTrigger, ...options }: SwipeProps): void {
  useGesture(
    (trigger) => trackSwipe(direction, { ...options, onTrigger: trigger }),
    () => {
      void hapticLight()
      onTrigger()
    },
    enabled,
  )
}

export const useSwipeRightGesture = (props: SwipeProps) => useSwipe('right', props)
export const useSwipeLeftGesture = (props: SwipeProps) => useSwipe('left', props)

export function usePullDownGesture({ triggerPx, onTrigger }: Pick<SwipeOptions, 'triggerPx' | 'onTrigger'>): void {
  useGesture(
    (trigger) => trackPullDown({ triggerPx, onTrigger: trigger }),
    () => {
      void hapticMedium()
      onTrigger()
    },
  )
}
