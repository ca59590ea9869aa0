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

const pathsBetween = (lines: readonly TreeLine[], one: number, other: number) =>
  lines.slice(Math.min(one, other), Math.max(one, other) + 1).map(({ file }) => file.path)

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
    return { selected: new Set([...selected, ...pathsBetween(lines, ends[0]!, ends[1]!)]), anchor }
  }
  if (!ctrlKey && !metaKey) return { selected: new Set([path]), anchor: path }
  const next = new Set(selected)
  if (!next.delete(path)) next.add(path)
  return { selected: next, anchor: path }
}

/** Returns the selection without entries that the tree no longer shows: nobody remembers those. */
export function selectShown(selected: ReadonlySet<string>, lines: readonly TreeLine[]): ReadonlySet<string> {
  if (!selected.size) return selected
  const shown = new Set<string>()
  for (const { file } of lines) if (selected.has(file.path)) shown.add(file.path)
  return shown.size === selected.size ? selected : new Set([...selected].filter((path) => shown.has(path)))
}

/**
 * Returns the selection after an arrow key with Shift, which leads from one line to another. The first such key begins a
 * range where the keyboard stands, and the next ones let this range grow or shrink.
 */
export function selectUpTo(
  { selected, anchor }: TreeSelection,
  lines: readonly TreeLine[],
  from: number,
  to: number,
): TreeSelection {
  const place = from < 0 ? to : from
  const isGoingOn = anchor !== null && selected.has(anchor) && selected.has(lines[place]!.file.path)
  const begun = isGoingOn ? lines.findIndex(({ file }) => file.path === anchor) : -1
  const start = begun < 0 ? place : begun
  const next = new Set(selected)
  for (const path of pathsBetween(lines, start, place)) next.delete(path)
  for (const path of pathsBetween(lines, start, to)) next.add(path)
  return { selected: next, anchor: lines[start]!.file.path }
}
