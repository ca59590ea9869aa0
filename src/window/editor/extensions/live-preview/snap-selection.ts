import { EditorSelection, type SelectionRange, type Text } from '@codemirror/state'
import type { DecorationSet } from '@codemirror/view'
import type { RevealSide } from './hidden-syntax.ts'

const mostPasses = 10

function snapRange(range: SelectionRange, doc: Text, decorations: DecorationSet): SelectionRange {
  const spansLines = !range.empty && doc.lineAt(range.anchor).number !== doc.lineAt(range.head).number
  const snap = (position: number) => {
    let at = position
    decorations.between(position, position, (from, to, { spec }) => {
      const side = spec.yorvRevealSide as RevealSide | undefined
      if (at < from || at > to || side === undefined) return
      if (side === 1) at = to
      else if (side === -1 || spansLines) at = from
    })
    return at
  }
  let { anchor, head } = range
  for (let pass = 0; pass < mostPasses; pass++) {
    const nextAnchor = snap(anchor)
    const nextHead = head === anchor ? nextAnchor : snap(head)
    if (nextAnchor === anchor && nextHead === head) break
    anchor = nextAnchor
    head = nextHead
  }
  return anchor === range.anchor && head === range.head ? range : EditorSelection.range(anchor, head)
}

/** A selection end at the edge of hidden marks belongs on their outer side. */
export function snapSelectionToRevealSides(
  selection: EditorSelection,
  doc: Text,
  decorations: DecorationSet,
): EditorSelection {
  const ranges = selection.ranges.map((range) => snapRange(range, doc, decorations))
  return ranges.every((range, index) => range === selection.ranges[index])
    ? selection
    : EditorSelection.create(ranges, selection.mainIndex)
}
