/** `lost`: the system has taken the pointer away, or the element is gone. */
export type DragEnd = 'released' | 'escaped' | 'lost'

/** An event of React or of the page itself. */
type Press = Pick<PointerEvent, 'button' | 'pointerId' | 'currentTarget' | 'preventDefault'>

/**
 * Call it in `onPointerDown` to start a drag: `move` is called until the pointer is released, also over an iframe.
 * Meanwhile the element has the class `pulled`, its cursor is shown everywhere, and no text is selected: the captured
 * pointer sees to that, while a style of the page would be worked out again for all that it holds. Escape ends the
 * drag, too.
 */
export function followPointer(
  press: Press,
  move: (event: PointerEvent) => void,
  end?: (how: DragEnd) => void,
  /** The mouse buttons that start it; by default only the left one. */
  buttons: readonly number[] = [0],
): void {
  if (!buttons.includes(press.button)) return
  press.preventDefault()
  const element = press.currentTarget as HTMLElement | SVGElement
  const stop = new AbortController()
  let how: DragEnd = 'lost'
  const leave = () => {
    stop.abort()
    element.classList.remove('pulled')
    end?.(how)
  }
  element.setPointerCapture(press.pointerId)
  element.classList.add('pulled')
  // On the document, since an element that is removed during the drag gets no more events.
  document.addEventListener('pointermove', move, { signal: stop.signal })
  document.addEventListener('pointerup', () => (how = 'released'), { signal: stop.signal, capture: true })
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
