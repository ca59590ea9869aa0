import { countColumn, type EditorState, type Line } from '@codemirror/state'
import type { SyntaxNode } from '@lezer/common'
import { parsedDocument } from '#editor/dialect/index.ts'

/** In Markdown, a tab leads to the next multiple of four, whatever the editor's settings say. */
const columnOf = (text: string) => countColumn(text, 4)

/** Text that begins so far behind its margin is code. */
const CODE_INDENT = 4

/** Returns the column at which the text of a list item begins. Its other paragraphs and lists have their margin there. */
function marginOf(state: EditorState, item: SyntaxNode): number {
  const { from, text } = state.doc.lineAt(item.from)
  const markEnd = (item.firstChild?.to ?? item.from) - from
  const mark = columnOf(text.slice(0, markEnd))
  const words = columnOf(text.slice(0, markEnd + /^\s*/.exec(text.slice(markEnd))![0].length))
  return markEnd < text.trimEnd().length && words - mark <= CODE_INDENT ? words : mark + 1
}

/** Returns the margins that a line can have: of its quote, and of the list items to which the text above belongs. */
function marginsFor(state: EditorState, { number }: Line, quote: string): number[] {
  const { doc } = state
  let above = number - 1
  while (above > 0 && !doc.line(above).text.trim()) above--
  const found = [columnOf(quote)]
  if (!above) return found
  const { from, text } = doc.line(above)
  const end = from + text.trimEnd().length
  for (let node: SyntaxNode | null = parsedDocument(doc, end).resolve(end, -1); node; node = node.parent)
    if (node.name === 'ListItem') found.push(marginOf(state, node))
  return found
}

/**
 * Returns what indents a line of text by one level, or as far as it stays text. `quote` is the beginning of the line
 * with its quote marks.
 */
export function textIndent(state: EditorState, line: Line, unit: string, quote = ''): string {
  const indent = /^[ \t]*/.exec(line.text.slice(quote.length))![0]
  const now = columnOf(quote + indent)
  const next = columnOf(quote + unit + indent)
  const margin = Math.max(...marginsFor(state, line, quote).filter((column) => column <= next))
  if (next - margin < CODE_INDENT) return unit
  return now > margin ? '' : ' '.repeat(margin + CODE_INDENT - 1 - now)
}
