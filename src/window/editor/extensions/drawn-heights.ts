import type { EditorView } from '@codemirror/view'

const heights = new Map<string, number>()
const MOST = 500

/** As high as an embed was when it was last drawn; -1 for a new one. */
export const heightOf = (key: string): number => heights.get(key) ?? -1

/** Until it is drawn, an embed takes the room that it had: the text below must not jump. */
export function keepRoom(container: HTMLElement, key: string): void {
  if (heights.has(key)) container.style.minHeight = `${heights.get(key)}px`
}

/** The embed is drawn: the editor measures it anew. */
export function measureDrawn(view: EditorView, container: HTMLElement, key: string): void {
  container.style.minHeight = ''
  view.requestMeasure({
    key: container,
    read() {
      if (!container.isConnected) return
      const [first] = heights.keys()
      if (heights.size >= MOST) heights.delete(first!)
      heights.set(key, container.offsetHeight)
    },
  })
}
