import { useLayoutEffect, useRef, useState, type RefObject } from 'react'

/** Covers are rendered in groups: those before the visible one, and two after it. */
const GROUP = 6
const MAX_TILT = 38

const within = (value: number, limit: number) => Math.max(-limit, Math.min(limit, value))
const isCalm = () => matchMedia('(prefers-reduced-motion: reduce)').matches

/** The first items of a long row, and what comes after them. */
const itemsOf = (track: HTMLElement) => [...track.children] as HTMLElement[]

/** In a row that overflows, all items face its middle. */
function lean(track: HTMLElement): void {
  const items = itemsOf(track)
  const isFlat = track.scrollWidth <= track.clientWidth + 1 || isCalm()
  const middle = track.scrollLeft + track.clientWidth / 2
  const places = items.map((item) => (item.offsetLeft + item.offsetWidth / 2 - middle) / item.offsetWidth)
  items.forEach((item, at) => {
    const face = item.firstElementChild
    if (!(face instanceof HTMLElement)) return
    const place = within(places[at]!, 3)
    const turn = within(-16 * place, MAX_TILT)
    item.style.zIndex = isFlat ? '' : `${Math.round(10 - 2 * Math.abs(place))}`
    face.style.transform = isFlat ? '' : `perspective(900px) rotateY(${turn}deg) scale(${1 - 0.06 * Math.abs(place)})`
  })
}

interface Coverflow {
  track: RefObject<HTMLUListElement | null>
  /** The entries to render: from this one, up to but without that one. */
  from: number
  to: number
  /** Scrolls by one item. */
  step(direction: 1 | -1): void
}

/** A row of items of one width, of which the first is no entry. */
export function useCoverflow(entries: readonly unknown[]): Coverflow {
  const track = useRef<HTMLUListElement>(null)
  const [group, setGroup] = useState(0)

  useLayoutEffect(() => {
    const element = track.current!
    let frame = 0
    const update = () => {
      frame = 0
      // Without a size while its tab is hidden.
      if (!element.clientWidth) return
      lean(element)
      setGroup(Math.floor(Math.abs(element.scrollLeft) / itemStep(element) / GROUP))
    }
    const request = () => (frame ||= requestAnimationFrame(update))
    const observer = new ResizeObserver(request)
    observer.observe(element)
    element.addEventListener('scroll', request, { passive: true })
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
      element.removeEventListener('scroll', request)
    }
  }, [])
  useLayoutEffect(() => {
    if (track.current?.clientWidth) lean(track.current)
  }, [entries, group])

  return {
    track,
    from: Math.max(0, group - 1) * GROUP,
    to: (group + 3) * GROUP,
    step(direction) {
      const element = track.current!
      element.scrollBy({ left: direction * itemStep(element), behavior: isCalm() ? 'auto' : 'smooth' })
    },
  }
}

const itemStep = (track: HTMLElement): number =>
  itemsOf(track)[0]!.offsetWidth + Number.parseFloat(getComputedStyle(track).columnGap)
