import type { EditorView } from '@codemirror/view'

const heights = new Map<string, number>()
const MOST = 500

/** Returns the height that an embed had when it was last drawn, or -1 for a new embed. */
export const heightOf = (key: string): number => heights.get(key) ?? -1

/** Gives an embed its last height until it is drawn, so that the text below doesn't jump. */
export function keepRoom(container: HTMLElement, key: string): void {
  if (heights.has(key)) container.style.minHeight = `${heights.get(key)}px`
}

/** Call this after an embed was drawn, so that the editor measures it again. */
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
