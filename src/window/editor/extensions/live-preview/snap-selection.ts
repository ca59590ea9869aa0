import { EditorSelection, type SelectionRange, type Text } from '@codemirror/state'
import type { DecorationSet } from '@codemirror/view'
import { parsedDocument, type TextRange } from '#editor/dialect/index.ts'
import { analyzeInlineSpans } from '../inline/inline-analysis.ts'
import type { RevealSide } from './hidden-syntax.ts'

/** Leads from a position over the hidden marks that lie there, as far as they are of these kinds. */
function pass(marks: DecorationSet, position: number, forward: boolean, ...sides: RevealSide[]): number {
  let at = position
  for (let next = at; ; at = next) {
    marks.between(at, at, (from, to, { spec }) => {
      if (sides.includes(spec.yorvRevealSide)) next = forward ? Math.max(next, to) : Math.min(next, from)
    })
    if (next === at) return at
  }
}

/**
 * Returns a selection that looks the same, and contains the marks of all whose whole text is selected, but none of a text
 * of which only a part is selected: what is typed for the first word of bold text must not replace one of its marks.
 */
function withPairedMarks({ from, to }: TextRange, doc: Text, marks: DecorationSet): TextRange {
  const paired = { from: pass(marks, from, true, 1, -1), to: pass(marks, to, false, 1, -1) }
  const least = pass(marks, paired.from, false, -1)
  const most = pass(marks, paired.to, true, 1)
  if (paired.from >= paired.to || (least === paired.from && most === paired.to)) return paired
  for (const [at, side] of [[paired.from, 1] as const, [paired.to, -1] as const]) {
    const part = analyzeInlineSpans(doc, parsedDocument(doc, at)).maskedPart(at, at)
    for (let node = part.tree.resolveInner(at - part.from, side); node.parent; node = node.parent) {
      if (part.from + node.from < least || part.from + node.to > most) break
      paired.from = Math.min(paired.from, part.from + node.from)
      paired.to = Math.max(paired.to, part.from + node.to)
    }
  }
  return paired
}

function snapRange(range: SelectionRange, doc: Text, marks: DecorationSet, isForCommand: boolean): SelectionRange {
  const { anchor, head } = range
  const { from, to } = withPairedMarks(range, doc, marks)
  if (from >= to) {
    const behind = pass(marks, head, true, 1)
    const outside = isForCommand ? behind : pass(marks, behind, false, -1)
    return range.empty && outside === head ? range : EditorSelection.cursor(outside)
  }
  const spansLines = doc.lineAt(from).to < to
  const start = spansLines ? pass(marks, from, false, 'line-start') : from
  const end = spansLines ? pass(marks, to, false, 'line-start') : to
  if (start === range.from && end === range.to) return range
  return anchor < head ? EditorSelection.range(start, end) : EditorSelection.range(end, start)
}

/**
 * Moves the ends of a selection to where they belong if they lie at hidden marks. A cursor belongs outside of them, but one
 * for a command of the vim layer before the letter that the user sees there.
 */
export function snapSelectionToRevealSides(
  selection: EditorSelection,
  doc: Text,
  decorations: DecorationSet,
  isForCommand: boolean,
): EditorSelection {
  const ranges = selection.ranges.map((range) => snapRange(range, doc, decorations, isForCommand))
  return ranges.every((range, index) => range === selection.ranges[index])
    ? selection
    : EditorSelection.create(ranges, selection.mainIndex)
}
