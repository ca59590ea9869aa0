import { useEffect, useState, type MouseEvent as ReactMouseEvent } from 'react'
import { isModifier } from '#shared/shortcut-key.ts'
import { isPress } from '../../focus/second-press.ts'

/** While the pointer moves, it may be on its way to the next row. */
const POINTER_REST_MS = 1000
/** Keys reach the focused row, wherever it stands. The rows only wait until the change has been seen. */
const KEY_REST_MS = 300

/** The click that a button gets from Enter or Space has no number. */
const isByKey = ({ detail }: MouseEvent) => detail === 0

interface Held<Rows> {
  rows: Rows
  click: MouseEvent
}

/**
 * Lets a list show its rows where they were while the user clicks through them, for example to tick one after the other.
 * If each row left at once, the next click would change a row that has just moved under the pointer. Returns these rows,
 * or null once the pointer has rested or something else was clicked, and the function that holds them.
 */
export function useHeldRows<Rows>(): [Rows | null, (rows: Rows, click: ReactMouseEvent) => void] {
  const [held, setHeld] = useState<Held<Rows> | null>(null)

  useEffect(() => {
    if (!held) return
    const stop = new AbortController()
    const release = () => setHeld(null)
    const rest = () => setTimeout(release, isByKey(held.click) ? KEY_REST_MS : POINTER_REST_MS)
    let timer = rest()
    const wait = () => {
      clearTimeout(timer)
      timer = rest()
    }
    addEventListener('pointermove', wait, { signal: stop.signal })
    // The click that holds the rows comes here, too.
    addEventListener('click', (event) => event !== held.click && release(), { signal: stop.signal })
    // What a key leads to must not depend on how fast it comes. Only a second press is ignored, so the rows wait for it.
    const go = (event: KeyboardEvent) => isByKey(held.click) && !isModifier(event) && !isPress(event) && release()
    addEventListener('keydown', go, { capture: true, signal: stop.signal })
    return () => {
      stop.abort()
      clearTimeout(timer)
    }
  }, [held])

  return [held && held.rows, (rows, { nativeEvent: click }) => setHeld({ rows, click })]
}
