export interface Selection {
  paths: ReadonlySet<string>
  /** Clicked last; a range begins there. */
  anchor: string | null
}

export const NOTHING_SELECTED: Selection = { paths: new Set(), anchor: null }

type Modifiers = Pick<MouseEvent, 'shiftKey' | 'metaKey' | 'ctrlKey'>

/**
 * Returns the selection after a click on a note's checkbox, or on the note with a modifier key. `visible` contains the
 * paths in the list's order.
 */
export function selectByClick(
  { paths, anchor }: Selection,
  path: string,
  { shiftKey, metaKey, ctrlKey }: Modifiers,
  visible: readonly string[],
): Selection {
  if (shiftKey && anchor !== null) {
    const [from, to] = [visible.indexOf(anchor), visible.indexOf(path)]
    if (from < 0 || to < 0) return { paths, anchor: path }
    return { paths: new Set([...paths, ...visible.slice(Math.min(from, to), Math.max(from, to) + 1)]), anchor: path }
  }
  if (metaKey || ctrlKey) {
    const next = new Set(paths)
    if (!next.delete(path)) next.add(path)
    return { paths: next, anchor: path }
  }
  return { paths: new Set([path]), anchor: path }
}
