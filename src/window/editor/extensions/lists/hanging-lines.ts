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
 * A box of its own: otherwise its tabs would end where those of the wrapped lines do. "off" changes nothing but makes it
 * an element for screen readers, too: Orca skips the words of an item whose own text begins with blanks.
 */
const indentation = Decoration.mark({ class: 'cm-list-indent', attributes: { 'aria-live': 'off' } })

/** Lets what wraps go on under an item's words, which begin behind its indentation and marker. */
export function hangWrappedLines(line: LineContext, state: EditorState, indentTo: number, contentFrom: number) {
  const { lineStart: from, text, decorations } = line
  // An item may stand behind the marks of a quote.
  const start = state.doc.lineAt(from).from
  const decoration = hangingLine(countColumn(text.slice(0, contentFrom), state.tabSize))
  decorations.push({ from: start, to: start, decoration, priority: 5 })
  if (indentTo) decorations.push({ from, to: from + indentTo, decoration: indentation, priority: 5 })
}
