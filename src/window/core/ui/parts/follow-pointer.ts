/** `lost` means that the system has taken the pointer away, or that the element was removed. */
export type DragEnd = 'released' | 'escaped' | 'lost'

/** Accepts events of React and of the browser. */
type Press = Pick<PointerEvent, 'button' | 'pointerId' | 'currentTarget' | 'preventDefault'>

/**
 * Starts a drag: call it in `onPointerDown`. It calls `move` until the user releases the pointer, also over an iframe,
 * or presses Escape. During the drag, the element has the class `pulled`, its cursor is shown everywhere, and no text
 * is selected. The captured pointer does this, because a style on the whole page would make the browser compute all
 * styles again.
 */
export function followPointer(
  press: Press,
  move: (event: PointerEvent) => void,
  end?: (how: DragEnd) => void,
  /** The mouse buttons that start the drag. */
  buttons: readonly number[] = [0],
): void {
  if (!buttons.includes(press.button)) return
  press.preventDefault()
  const element = press.currentTarget as HTMLElement | SVGElement
  const stop = new AbortController()
  let how: DragEnd = 'lost'
  const leave = () => {
    if (stop.signal.aborted) return
    stop.abort()
    element.classList.remove('pulled')
    end?.(how)
  }
  element.setPointerCapture(press.pointerId)
  element.classList.add('pulled')
  // Listens on the document, since an element that is removed during the drag gets no more events.
  document.addEventListener('pointermove', move, { signal: stop.signal })
  const release = ({ pointerId }: PointerEvent) => {
    if (pointerId !== press.pointerId) return
    how = 'released'
    // Normally, the next event comes first. It doesn't come if the browser has not captured the pointer.
    setTimeout(leave)
  }
  document.addEventListener('pointerup', release, { signal: stop.signal, capture: true })
  document.addEventListener('lostpointercapture', leave, { signal: stop.signal })
  const cancel = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    how = 'escaped'
    leave()
  }
  document.addEventListener('keydown', cancel, { signal: stop.signal, capture: true })
}
