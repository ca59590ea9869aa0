import { useEffect, useState } from 'react'
import { isNativeMobile } from '../platform/platform.ts'

export interface OnScreenKeyboard {
  open: boolean
  /** In pixels. */
  height: number
}

const CLOSED: OnScreenKeyboard = { open: false, height: 0 }
/** The bars of a browser hide less than this. */
const KEYBOARD_OPEN_THRESHOLD = 100

const isTyping = () =>
  document.activeElement?.matches('input, textarea, [contenteditable]:not([contenteditable="false"])') ?? false

/**
 * Returns whether the phone's keyboard covers a part of the window. If the phone doesn't report this, the page measures
 * it.
 */
export function useOnScreenKeyboard(): OnScreenKeyboard {
  const [keyboard, setKeyboard] = useState(CLOSED)
  useEffect(() => {
    if (!isNativeMobile()) return
    const stop = new AbortController()
    const { signal } = stop
    const view = window.visualViewport
    const fullHeight = () => Math.max(innerHeight, view?.height ?? 0, screen.height / devicePixelRatio)
    let highest = fullHeight()
    let isTold = false

    const show = (next: OnScreenKeyboard) =>
      setKeyboard((now) => (now.open === next.open && now.height === next.height ? now : next))
    function measure() {
      if (isTold || !view) return
      if (!isTyping()) {
        highest = Math.max(highest, fullHeight())
        return show(CLOSED)
      }
      const height = Math.max(innerHeight, highest) - view.height - view.offsetTop
      show(height > KEYBOARD_OPEN_THRESHOLD ? { open: true, height } : CLOSED)
    }
    const isShown = (event: Event) => {
      isTold = true
      show({ open: true, height: (event as CustomEvent<{ height?: number } | null>).detail?.height ?? 0 })
    }
    const isHidden = () => {
      isTold = true
      show(CLOSED)
    }
    addEventListener('yorv:keyboard-show', isShown, { signal })
    addEventListener('yorv:keyboard-hide', isHidden, { signal })
    for (const name of ['focusin', 'focusout']) addEventListener(name, measure, { signal })
    for (const name of ['resize', 'scroll']) view?.addEventListener(name, measure, { signal })
    measure()
    return () => stop.abort()
  }, [])
  return keyboard
}
