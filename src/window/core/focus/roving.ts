import type { KeyboardEvent } from 'react'

const steps: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }

const GROUPS = '[role="menu"], [role="tablist"], [role="radiogroup"], [role="toolbar"], nav'

/**
 * Moves the focus with the arrow keys, Home and End inside a group that is a single tab stop, such as a menu. With
 * `choose`, an entry is also pressed when it gets the focus.
 */
export function moveAlong(event: KeyboardEvent<HTMLElement>, options: { choose?: boolean; upright?: boolean } = {}) {
  const entries = [...event.currentTarget.querySelectorAll<HTMLElement>('button:not(:disabled, [aria-hidden])')].filter(
    (entry) => entry.closest(GROUPS) === event.currentTarget,
  )
  if (!entries.length || (options.upright && /Left|Right/.test(event.key))) return
  const at = entries.indexOf(document.activeElement as HTMLElement)
  const sideways = /Left|Right/.test(event.key) && document.documentElement.dir === 'rtl' ? -1 : 1
  let next: number
  if (event.key === 'Home') next = 0
  else if (event.key === 'End') next = entries.length - 1
  else if (steps[event.key]) {
    const step = steps[event.key]! * sideways
    next = at < 0 ? (step > 0 ? 0 : entries.length - 1) : (at + step + entries.length) % entries.length
  } else return
  event.preventDefault()
  event.stopPropagation()
  entries[next]?.focus()
  if (options.choose) entries[next]?.click()
}
