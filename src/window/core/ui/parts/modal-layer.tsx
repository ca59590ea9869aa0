import { useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import './modal.css'
import { isWindowKey } from './window-keys.ts'

const stops = 'button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea, a[href], [tabindex="0"]'

/** The Tab key goes round inside, without a stop at the browser's own parts. */
export function goRound(event: KeyboardEvent<HTMLElement>) {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(stops)].filter(
    (stop) => stop.tabIndex >= 0 && stop.checkVisibility(),
  )
  const edge = event.shiftKey ? all[0] : all.at(-1)
  const inside = event.currentTarget.contains(document.activeElement)
  if (inside && document.activeElement !== edge) return
  event.preventDefault()
  ;(event.shiftKey ? all.at(-1) : all[0])?.focus()
}

/** In the order in which they opened; they may close in another. */
const openLayers: HTMLElement[] = []

/** Everything beside the newest layer sleeps, which keeps the focus inside; menus and messages stay awake. */
function putToSleep() {
  const top = openLayers.at(-1)
  for (const part of document.body.children)
    if (part instanceof HTMLElement && !part.matches('[data-floating], .leaving'))
      part.inert = top !== undefined && part !== top
}

/** What was taken away stays for the moment in which it fades; nothing can be done with it any more. */
function fadeOut(layer: HTMLElement) {
  // Whoever is put back into the page has lost its place in the text.
  const scrolled = [...layer.querySelectorAll('*')]
    .filter((part) => part.scrollTop > 0)
    .map((part) => [part, part.scrollTop] as const)
  queueMicrotask(() => {
    if (layer.isConnected || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    layer.inert = true
    layer.ariaHidden = 'true'
    layer.classList.add('leaving')
    document.body.append(layer)
    for (const [part, top] of scrolled) part.scrollTop = top
    setTimeout(() => layer.remove(), 150)
  })
}

export interface ModalLayerProps {
  className: string
  /** Where nothing is marked `data-first`, the focus goes to the first of these, or else to the card. */
  focusFirst?: string
  onPress(onLayer: boolean): void
  onKeyDown(event: KeyboardEvent<HTMLDivElement>): void
  children: ReactNode
}

/** Covers the window, keeps the focus inside and gives it back at the end. */
export function ModalLayer({ className, focusFirst = '[data-first]', onPress, onKeyDown, children }: ModalLayerProps) {
  const element = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const layer = element.current
    if (!layer) return
    const before = document.activeElement as HTMLElement | null
    openLayers.push(layer)
    // Everything that falls asleep is styled anew: that is left to the frame after the one which shows the layer.
    requestAnimationFrame(() => requestAnimationFrame(putToSleep))
    const wanted = layer.querySelector<HTMLElement>('[data-first]') ?? layer.querySelector<HTMLElement>(focusFirst)
    ;(wanted ?? layer.querySelector<HTMLElement>('[tabindex="-1"]'))?.focus()
    return () => {
      const wasTop = openLayers.at(-1) === layer
      openLayers.splice(openLayers.indexOf(layer), 1)
      putToSleep()
      if (wasTop) before?.focus({ preventScroll: true })
      fadeOut(layer)
    }
    // The focus is set once, when the layer comes.
    // eslint-disable-next-line react/exhaustive-deps
  }, [])
  return createPortal(
    <div
      className={className}
      ref={element}
      onPointerDown={(event) => onPress(event.target === event.currentTarget)}
      onKeyDown={(event) => {
        // What floats above reports here, too, but has its own round.
        if (event.key === 'Tab' && event.currentTarget.contains(event.target as Node)) goRound(event)
        if (isWindowKey(event)) event.preventDefault()
        onKeyDown(event)
      }}
    >
      {children}
    </div>,
    document.body,
  )
}
