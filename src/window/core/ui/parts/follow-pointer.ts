import type { PointerEvent as PressEvent } from 'react'

/**
 * For a drag: calls `move` from a press of the main button until the pointer is released or lost, also over an embedded
 * page. Meanwhile the pressed element has the class `pulled`, and nothing is selected.
 */
export function followPointer(press: PressEvent<HTMLElement>, move: (event: PointerEvent) => void): void {
  if (press.button !== 0) return
  press.preventDefault()
  const element = press.currentTarget
  const { style } = document.body
  const stop = new AbortController()
  const end = () => {
    stop.abort()
    element.classList.remove('pulled')
    style.cursor = style.userSelect = ''
  }
  element.setPointerCapture(press.pointerId)
  element.classList.add('pulled')
  style.cursor = getComputedStyle(element).cursor
  style.userSelect = 'none'
  // On the document: an element that is removed meanwhile hears of no end.
  document.addEventListener('pointermove', move, { signal: stop.signal })
  document.addEventListener('lostpointercapture', end, { signal: stop.signal })
}
