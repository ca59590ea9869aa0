import { useLayoutEffect, useState, type RefObject } from 'react'

const MARGIN = 600
/** Scrolling by less than this doesn't render the list again. */
const STEP = 300

function scrollerOf(element: HTMLElement): HTMLElement | null {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent
  }
  return null
}

/** What is visible of a list inside a page that scrolls, and somewhat more, as heights in the list. */
export function useViewRange(list: RefObject<HTMLElement | null>): { from: number; to: number } {
  const [from, setFrom] = useState(-MARGIN)
  useLayoutEffect(() => {
    const element = list.current
    const scroller = element && scrollerOf(element)
    if (!scroller) return
    const look = () => {
      const hidden = scroller.getBoundingClientRect().top - element.getBoundingClientRect().top
      setFrom(Math.floor((hidden - MARGIN) / STEP) * STEP)
    }
    look()
    scroller.addEventListener('scroll', look, { passive: true })
    return () => scroller.removeEventListener('scroll', look)
  }, [list])
  // No scrolling part is higher than the window.
  return { from, to: from + innerHeight + 2 * MARGIN + STEP }
}
