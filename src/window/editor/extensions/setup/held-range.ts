import { ViewPlugin, type EditorView, type PluginValue, type ViewUpdate } from '@codemirror/view'

export interface HeldRange {
  /** Returns the text's current position, or null once the editor shows another note. */
  get(): { from: number; to: number } | null
  release(): void
}

class HeldRanges implements PluginValue {
  readonly ranges = new Set<{ from: number; to: number }>()
  isShown = true

  update({ docChanged, changes }: ViewUpdate) {
    if (!docChanged) return
    for (const range of this.ranges) {
      range.from = changes.mapPos(range.from, 1)
      range.to = Math.max(range.from, changes.mapPos(range.to, -1))
    }
  }

  destroy() {
    this.isShown = false
  }
}

const heldRanges = ViewPlugin.fromClass(HeldRanges)

export const heldRangesExtension = heldRanges.extension

/** Remembers a part of the text for a task that changes it later, while the user may type or open another note. */
export function holdRange(view: EditorView, from: number, to: number): HeldRange {
  const plugin = view.plugin(heldRanges)
  const range = { from, to }
  plugin?.ranges.add(range)
  return {
    get: () => (plugin?.isShown ? { ...range } : null),
    release: () => void plugin?.ranges.delete(range),
  }
}
