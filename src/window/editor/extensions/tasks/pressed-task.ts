import type { EditorView } from '@codemirror/view'

interface Pressed {
  view: EditorView
  /** Null if the task was deleted when it was finished. */
  text: string | null
  end(): void
}

/** The task whose box was clicked last, until the pointer leaves that place. */
let last: Pressed | null = null

/**
 * Finishing a repeating task puts the next one in its place, below the pointer, and some tasks leave their note. Who clicks
 * there again means the task that they have clicked before, as in a list. Call this after a click on a box.
 */
export function holdPressedTask(view: EditorView, box: DOMRect, text: string | null): void {
  last?.end()
  const stop = new AbortController()
  const options = { capture: true, signal: stop.signal }
  const end = () => {
    stop.abort()
    last = null
  }
  const follow = ({ clientX: x, clientY: y }: PointerEvent) => {
    if (x < box.left || x > box.right || y < box.top || y > box.bottom) end()
  }
  for (const name of ['pointermove', 'pointerdown'] as const) addEventListener(name, follow, options)
  for (const name of ['wheel', 'keydown', 'blur']) addEventListener(name, end, options)
  last = { view, text, end }
}

/** Returns where the task stands that is meant by a click on the box at this position, or null if it is gone. */
export function pressedTaskAt(view: EditorView, position: number): number | null {
  if (last?.view !== view) return position
  if (last.text === null) return null
  const { doc } = view.state
  const { number, text } = doc.lineAt(position)
  const below = text === last.text || number === doc.lines ? null : doc.line(number + 1)
  return below?.text === last.text ? below.from : position
}
