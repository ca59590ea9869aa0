import type { EditorView } from '@codemirror/view'

export const isModClick = ({ metaKey, ctrlKey }: MouseEvent) => metaKey || ctrlKey

export const positionUnder = (view: EditorView, { clientX, clientY }: MouseEvent) =>
  view.posAtCoords({ x: clientX, y: clientY })

/** Whether a key in the text asks for a menu, which then is for the place of the cursor. */
export const isByKey = ({ button, ctrlKey }: MouseEvent, view: EditorView) => button !== 2 && !ctrlKey && view.hasFocus

/** The event is ours: neither the page nor other handlers see it. */
export function consume(event: Event): true {
  event.preventDefault()
  event.stopPropagation()
  return true
}

export const elementUnder = (event: Event, selector: string): HTMLElement | null =>
  event.target instanceof Element ? event.target.closest<HTMLElement>(selector) : null
