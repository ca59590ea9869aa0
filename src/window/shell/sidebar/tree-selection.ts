import type { TreeLine } from '#core/note-files/file-index.ts'

export interface TreeSelection {
  selected: ReadonlySet<string>
  anchor: string | null
}

export interface PressedKeys {
  shiftKey: boolean
  ctrlKey: boolean
  metaKey: boolean
}

/** Returns the selection after a click with Shift or Ctrl. If nothing is selected, a range begins at the open note. */
export function selectLine(
  { selected, anchor }: TreeSelection,
  lines: readonly TreeLine[],
  path: string,
  { shiftKey, ctrlKey, metaKey }: PressedKeys,
  activePath: string | null,
): TreeSelection {
  const start = anchor ?? activePath
  if (shiftKey && start) {
    const ends = [start, path].map((end) => lines.findIndex(({ file }) => file.path === end))
    if (ends.includes(-1)) return { selected, anchor }
    const range = lines.slice(Math.min(...ends), Math.max(...ends) + 1)
    return { selected: new Set([...selected, ...range.map(({ file }) => file.path)]), anchor }
  }
  if (!ctrlKey && !metaKey) return { selected: new Set([path]), anchor: path }
  const next = new Set(selected)
  if (!next.delete(path)) next.add(path)
  return { selected: next, anchor: path }
}
