import type { PointerEvent as PressEvent } from 'react'

/**
 * Call it in `onPointerDown` to start a drag: `move` is called until the pointer is released, also over an iframe.
 * Meanwhile the element has the class `pulled`, and no text is selected. `end` is also called when the system takes the
 * pointer away or the element is removed.
 */
export function followPointer(
  press: PressEvent<HTMLElement | SVGElement>,
  move: (event: PointerEvent) => void,
  end?: (isCancelled: boolean) => void,
  /** The mouse buttons that start it; by default only the left one. */
  buttons: readonly number[] = [0],
): void {
  if (!buttons.includes(press.button)) return
  press.preventDefault()
  const element = press.currentTarget
  const { style } = document.body
  const stop = new AbortController()
  let isReleased = false
  const leave = () => {
    stop.abort()
    element.classList.remove('pulled')
    style.cursor = style.userSelect = ''
    end?.(!isReleased)
  }
  element.setPointerCapture(press.pointerId)
  element.classList.add('pulled')
  style.cursor = getComputedStyle(element).cursor
  style.userSelect = 'none'
  // On the document, since an element that is removed during the drag gets no more events.
  document.addEventListener('pointermove', move, { signal: stop.signal })
  document.addEventListener('pointerup', () => (isReleased = true), { signal: stop.signal, capture: true })
  document.addEventListener('lostpointercapture', leave, { signal: stop.signal })
}
