import { turnOf } from '#shared/shortcut-key.ts'
import { takesText } from '../focus/key-defaults.ts'
import { forgetActs, turnLastAct } from '../workspace/user-acts.ts'

/**
 * Lets Ctrl+Z take back what was done last on a screen without text, such as a list of tasks. An editor asks for that by
 * itself. Returns the function that ends this.
 */
export function undoActsByKey(): () => void {
  const press = (event: KeyboardEvent) => {
    const way = event.defaultPrevented ? undefined : turnOf(event)
    if (way && turnLastAct(way)) event.preventDefault()
  }
  // A field takes back its own words.
  const type = ({ target }: Event) => target instanceof Element && takesText(target) && forgetActs()
  addEventListener('keydown', press)
  addEventListener('input', type, true)
  return () => {
    removeEventListener('keydown', press)
    removeEventListener('input', type, true)
  }
}
