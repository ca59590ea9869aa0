import { turnOf } from '#shared/shortcut-key.ts'
import { isHeld } from '../focus/second-press.ts'
import { turnLastAct } from '../workspace/user-acts.ts'

/**
 * Lets Ctrl+Z take back what was done last on a screen without text, such as a list of tasks. An editor asks for that by
 * itself, and a field takes back its own words first. Returns the function that ends this.
 */
export function undoActsByKey(): () => void {
  const press = (event: KeyboardEvent) => {
    const way = event.defaultPrevented ? undefined : turnOf(event)
    if (way && turnLastAct(way, isHeld(event))) event.preventDefault()
  }
  addEventListener('keydown', press)
  return () => removeEventListener('keydown', press)
}
