import { countColumn, type EditorState } from '@codemirror/state'
import { Decoration } from '@codemirror/view'
import type { LineContext } from '../live-preview/index.ts'

const hangingLines = new Map<number, Decoration>()

function hangingLine(width: number): Decoration {
  let line = hangingLines.get(width)
  if (!line) {
    line = Decoration.line({ class: 'cm-list-line', attributes: { style: `--hang: ${width}ch` } })
    hangingLines.set(width, line)
  }
  return line
}

/**
 * Puts the indentation into an element of its own, since its tabs would otherwise end where those of the wrapped lines
 * do. The attribute "off" changes nothing, but makes the element visible to screen readers: Orca skips the words of an
 * item whose own text begins with spaces.
 */
const indentation = Decoration.mark({ class: 'cm-list-indent', attributes: { 'aria-live': 'off' } })

/** Aligns the wrapped lines of a list item with its first word, behind the indentation and the list mark. */
export function hangWrappedLines(line: LineContext, state: EditorState, indentTo: number, contentFrom: number) {
  const { lineStart: from, text, decorations } = line
  // The item may be part of a quote, whose marks come first.
  const start = state.doc.lineAt(from).from
  const decoration = hangingLine(countColumn(text.slice(0, contentFrom), state.tabSize))
  decorations.push({ from: start, to: start, decoration, priority: 5 })
  if (indentTo) decorations.push({ from, to: from + indentTo, decoration: indentation, priority: 5 })
}
