import { RangeSetBuilder, type EditorState, type Extension } from '@codemirror/state'
import { Decoration, EditorView, ViewPlugin, type DecorationSet, type ViewUpdate } from '@codemirror/view'
import { linePrefix } from './line-prefix.ts'

export interface IndentGuide {
  from: number
  to: number
  /** Whether the guide belongs to the block with the cursor. */
  active: boolean
  /** Whether the spaces are too few for a level, and get no line. */
  spacing: boolean
}

/** The lines that belong to the cursor's list item or indented text. */
interface ActiveBlock {
  firstLine: number
  /** The first line behind the block. */
  endLine: number
  column: number
}

/** The search for the item above ends after this many lines, since pages of indented text contain none. */
const longestItem = 500

function activeBlock(state: EditorState, lastVisible: number): ActiveBlock | null {
  const { doc } = state
  const cursorLine = doc.lineAt(state.selection.main.from)
  const own = linePrefix(cursorLine.text)
  if (!own.indent && !own.marker) return null
  let firstLine = cursorLine.number
  let base = own.indent
  let width = own.marker.length

  for (let number = firstLine - 1; !width && number >= Math.max(1, cursorLine.number - longestItem); number--) {
    const { indent, marker } = linePrefix(doc.line(number).text)
    if (!indent && !marker) break
    if (!marker && indent === own.indent) continue
    if (marker && own.indent.startsWith(indent) && indent.length + marker.length <= own.indent.length) {
      firstLine = number
      base = indent
      width = marker.length
    }
    break
  }

  let endLine = firstLine + 1
  for (; endLine <= lastVisible; endLine++) {
    const { text } = doc.line(endLine)
    if (!text.startsWith(base)) break
    const rest = text.slice(base.length)
    if (width && rest.startsWith(' '.repeat(width))) continue
    width = 0
    if (!rest.startsWith('\t') && !rest.startsWith('    ')) break
  }
  return { firstLine, endLine, column: base.length }
}

const steps = />( ?)|\t| {4}|( {1,3})|\s/gy
/** In characters. Deeper levels are beyond the edge of the page, and drawing thousands of them takes long. */
const MOST_INDENTATION = 400

export function computeIndentGuides(state: EditorState, visibleLines: readonly number[]): IndentGuide[] {
  if (!visibleLines.length) return []
  const guides: IndentGuide[] = []
  const numbers = [...new Set(visibleLines)].toSorted((a, b) => a - b)
  const block = activeBlock(state, numbers.at(-1)!)
  for (const number of numbers) {
    const line = state.doc.line(number)
    const inBlock = block !== null && number > block.firstLine && number < block.endLine
    for (const step of line.text.matchAll(steps)) {
      if (step.index >= MOST_INDENTATION) break
      const isUnit = step[0] === '\t' || step[0].length === 4
      const isSpacing = step[2] !== undefined
      if (!isUnit && !isSpacing) continue
      const from = line.from + step.index
      const active = isUnit && inBlock && step.index === block.column
      guides.push({ from, to: from + step[0].length, active, spacing: isSpacing })
    }
  }
  return guides
}

const marks = {
  spacing: Decoration.mark({ class: 'cm-indent-spacing' }),
  guide: Decoration.mark({ class: 'cm-indent-guide' }),
  active: Decoration.mark({ class: 'cm-indent-guide cm-indent-guide-active' }),
}

function buildGuides(view: EditorView): DecorationSet {
  const { state } = view
  const builder = new RangeSetBuilder<Decoration>()
  const lines = view.viewportLineBlocks.map(({ from }) => state.doc.lineAt(from).number)
  for (const { from, to, active, spacing } of computeIndentGuides(state, lines)) {
    builder.add(from, to, spacing ? marks.spacing : active ? marks.active : marks.guide)
  }
  return builder.finish()
}

const guidePlugin = ViewPlugin.fromClass(
  class {
    guides: DecorationSet
    constructor(view: EditorView) {
      this.guides = buildGuides(view)
    }
    update(update: ViewUpdate) {
      if (update.docChanged || update.viewportChanged || update.selectionSet) this.guides = buildGuides(update.view)
    }
  },
  { decorations: ({ guides }) => guides },
)

const guideTheme = EditorView.baseTheme({
  // Makes the guide as high as its line, however often the line wraps.
  '.cm-line:has(.cm-indent-guide)': { position: 'relative' },
  '.cm-indent-guide::before': {
    content: '""',
    position: 'absolute',
    insetBlock: '0',
    borderInlineStart: '1px solid var(--line)',
    pointerEvents: 'none',
  },
  '.cm-indent-guide-active::before': { borderInlineStartColor: 'var(--text-3)' },
})

/** A thin line for each level of indentation. */
export const indentGuides = (enabled = true): Extension => (enabled ? [guidePlugin, guideTheme] : [])
