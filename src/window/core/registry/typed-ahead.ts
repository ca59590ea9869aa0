import { useEffect } from 'react'
import { isModifier, signOf } from '#shared/shortcut-key.ts'

/** Whatever happens, the keys work again. */
const LONGEST_WAIT = 5000

/** Views that are about to be drawn, such as those whose code is still being loaded. */
const coming = new Set<object>()
let onAllThere = () => {}

/** For a view that is not there yet; this ends once it has been mounted and has taken the focus. */
export function useViewLoads(isLoading: boolean): void {
  useEffect(() => {
    if (!isLoading) return
    const view = {}
    coming.add(view)
    return () => {
      coming.delete(view)
      if (!coming.size) onAllThere()
    }
  }, [isLoading])
}

/** What the browser does for a key, and not for an event from a script. */
const EDITS: Partial<Record<string, string>> = {
  Backspace: 'delete',
  Delete: 'forwardDelete',
  Enter: 'insertLineBreak',
}

let pressed: KeyboardEvent | undefined

function press(event: KeyboardEvent) {
  const target = document.activeElement ?? document.body
  pressed = new KeyboardEvent('keydown', event)
  if (!target.dispatchEvent(pressed)) return
  const sign = signOf(event)
  if (sign !== null) document.execCommand('insertText', false, sign)
  else if (EDITS[event.key]) document.execCommand(EDITS[event.key]!)
}

/** What the keys wait for; null while none are held. */
let openings: Promise<unknown>[] | null = null

async function untilOpened(wanted: Promise<unknown>[]) {
  while (wanted.length || coming.size) {
    const opening = wanted.shift() ?? new Promise<void>((resolve) => (onAllThere = resolve))
    await opening.catch(() => {})
  }
}

/**
 * Whoever presses the keys of a command types on at once, into what it opens. Until that is there, and all that is about
 * to be drawn, the keys are held, so that they don't end in what has the focus now.
 */
export async function holdKeysFor(opening: Promise<unknown> = Promise.resolve()): Promise<void> {
  if (openings) return void openings.push(opening)
  const wanted = (openings = [opening])
  const held: KeyboardEvent[] = []
  const hold = (event: KeyboardEvent) => {
    if (event === pressed || isModifier(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    held.push(event)
  }
  addEventListener('keydown', hold, true)
  const tooLong = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))
  for (;;) {
    await Promise.race([untilOpened(wanted), tooLong])
    const event = held.shift()
    if (!event) break
    // What it changes is drawn before the next one, which may be for what it opens.
    press(event)
  }
  removeEventListener('keydown', hold, true)
  openings = null
}
