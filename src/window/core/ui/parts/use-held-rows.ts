import { useEffect, useState, type MouseEvent as ReactMouseEvent } from 'react'
import { isModifier } from '#shared/shortcut-key.ts'
import { isPress } from '../../focus/second-press.ts'

/** Keys reach the focused row, wherever it stands. The rows only wait until the change has been seen. */
const KEY_REST_MS = 300

interface Held<Rows> {
  rows: Rows
  isByKey: boolean
  /** What has `data-rows`. */
  list: Element | null
}

/**
 * Lets a list show its rows where they were while the user clicks through them, for example to tick one after the other.
 * If a row left earlier, the next click would change another one that has just moved under the pointer. Returns these
 * rows, or null once the pointer has left the element with `data-rows`, something else was clicked or a key was pressed,
 * and the function that holds them.
 */
export function useHeldRows<Rows>(): [Rows | null, (rows: Rows, click: ReactMouseEvent) => void] {
  const [held, setHeld] = useState<Held<Rows> | null>(null)

  useEffect(() => {
    if (!held) return
    const { isByKey, list } = held
    const stop = new AbortController()
    const options = { capture: true, signal: stop.signal }
    const release = () => setHeld((now) => (now === held ? null : now))
    const timer = isByKey ? setTimeout(release, KEY_REST_MS) : undefined
    // A menu of a row lies above the list.
    const isAway = (place: Element) => !list?.contains(place) && !place.closest('[data-floating]')
    const follow = ({ target }: Event) => target instanceof Element && isAway(target) && release()
    if (!isByKey) for (const name of ['pointermove', 'pointerdown']) addEventListener(name, follow, options)
    // What is clicked next has to get the click before the rows move, and may hold them again.
    addEventListener('click', () => setTimeout(release), options)
    // What a key leads to must not depend on how fast it comes. Only a second press is ignored, so the rows wait for it.
    addEventListener('keydown', (event) => !isModifier(event) && !isPress(event) && release(), options)
    addEventListener('blur', release, { signal: stop.signal })
    return () => {
      stop.abort()
      clearTimeout(timer)
    }
  }, [held])

  const hold = (rows: Rows, { detail, currentTarget }: ReactMouseEvent) =>
    // The click that a button gets from Enter or Space has no number.
    setHeld({ rows, isByKey: detail === 0, list: currentTarget.closest('[data-rows]') })
  return [held && held.rows, hold]
}
