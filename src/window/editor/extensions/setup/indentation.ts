import { indentUnit } from '@codemirror/language'
import { EditorSelection, type EditorState } from '@codemirror/state'
import { EditorView, type Command } from '@codemirror/view'
import { codeBlockAt } from './code-position.ts'

/** In lines. The indentation of a long block of code is known from its first lines. */
const READ_LINES = 200

/** Matches a fence that names a language. In these blocks a colon at the end of a line opens a level, as in Python. */
const hasLanguage = /(?:```|~~~)\s*\w/

/**
 * Returns one level of indentation. A block of code keeps its own, which is tabs or a number of blanks, since Python
 * and YAML don't accept a mixture.
 */
export function indentUnitAt(state: EditorState, position: number): string {
  const { doc, tabSize } = state
  const unit = state.facet(indentUnit)
  const block = codeBlockAt(state, position)
  if (!block) return unit
  const first = doc.lineAt(block.from)
  const last = Math.min(doc.lineAt(block.to).number, first.number + READ_LINES)
  let hasBlanks = /`\s*ya?ml\b/i.test(first.text)
  let smallestStep = Infinity
  let above = 0
  for (let number = first.number + 1; number <= last; number++) {
    const { text } = doc.line(number)
    const indent = /^(?:[ \t]*>)*([ \t]*)/.exec(text)![1]!
    if (indent.includes('\t')) return '\t'
    if (!text.trim()) continue
    // A single blank aligns the stars of a comment.
    const step = Math.abs(indent.length - above)
    if (number > first.number + 1 && step > 1) smallestStep = Math.min(smallestStep, step)
    hasBlanks ||= indent.length > 1
    above = indent.length
  }
  if (smallestStep < Infinity) return ' '.repeat(smallestStep)
  return hasBlanks && unit === '\t' ? ' '.repeat(tabSize) : unit
}

/** Returns the indentation for a line that begins at a position, with the quote marks that code in a quote needs. */
function indentBelow(state: EditorState, position: number): string {
  const { from, text } = state.doc.lineAt(position)
  const before = text.slice(0, position - from)
  const block = codeBlockAt(state, position)
  if (!block) return /^[ \t]*/.exec(before)![0]
  const opening = state.doc.lineAt(block.from)
  const margin = opening.text.slice(0, block.from - opening.from)
  // The fence may stand behind a list marker. Its code begins in the same column.
  if (block.name === 'FencedCode' && from === opening.from) return margin.replaceAll(/[^\s>]/g, ' ')
  const indent = (margin.includes('>') ? /^[ \t>]*/ : /^[ \t]*/).exec(before)![0]
  const opensLevel = hasLanguage.test(opening.text) ? /[([{:]\s*$/ : /[([{]\s*$/
  return opensLevel.test(before) ? indent + indentUnitAt(state, position) : indent
}

/** Begins a line with the indentation of the line above. In code, it is one level deeper after an opening bracket. */
export const newlineKeepingIndent: Command = ({ state, dispatch }) => {
  if (state.readOnly) return false
  const changes = state.changeByRange(({ from, to }) => {
    const line = state.doc.lineAt(from)
    const insert = `\n${indentBelow(state, from)}`
    // No blanks stay behind in an empty line.
    const start = state.sliceDoc(line.from, from).trim() ? from : line.from
    const blanks = /^[ \t]*/.exec(state.sliceDoc(to, state.doc.lineAt(to).to))![0].length
    return {
      changes: { from: start, to: to + blanks, insert },
      range: EditorSelection.cursor(start + insert.length),
    }
  })
  dispatch(state.update(changes, { scrollIntoView: true, userEvent: 'input' }))
  return true
}

/** Removes one level of indentation in code that is indented with blanks. */
export const deleteCodeIndent: Command = ({ state, dispatch }) => {
  const { main, ranges } = state.selection
  const { from } = state.doc.lineAt(main.head)
  const before = state.sliceDoc(from, main.head)
  if (state.readOnly || ranges.length > 1 || !main.empty || !/^[ \t>]* {2}$/.test(before)) return false
  if (!codeBlockAt(state, main.head)) return false
  const blanks = /(?<! ) +$/.exec(before)![0].length
  const start = main.head - Math.min(blanks, indentUnitAt(state, main.head).length)
  dispatch(
    state.update({ changes: { from: start, to: main.head }, scrollIntoView: true, userEvent: 'delete.backward' }),
  )
  return true
}

const OPENING_BRACKETS = new Map([
  [')', '('],
  [']', '['],
  ['}', '{'],
])

/** Returns the indentation of the line whose last bracket a closing one at a position belongs to, or null. */
function indentOfOpening(state: EditorState, position: number, closing: string): string | null {
  const block = codeBlockAt(state, position)
  if (!block) return null
  const { doc } = state
  const { number: current } = doc.lineAt(position)
  const first = Math.max(doc.lineAt(block.from).number, current - READ_LINES)
  let closed = 0
  for (let number = current - 1; number >= first; number--) {
    const text = doc.line(number).text.trimEnd()
    for (let at = text.length - 1; at >= 0; at--) {
      if (text[at] === closing) closed++
      if (text[at] !== OPENING_BRACKETS.get(closing) || closed-- > 0) continue
      return at === text.length - 1 ? /^[ \t>]*/.exec(text)![0] : null
    }
  }
  return null
}

/** Takes back the level that `newlineKeepingIndent` added when a line of code begins with the closing bracket. */
export const closingBracketIndent = EditorView.inputHandler.of((view, from, to, text) => {
  const { state } = view
  if (!OPENING_BRACKETS.has(text) || state.readOnly || state.selection.ranges.length > 1 || from !== to) return false
  const line = state.doc.lineAt(from)
  const before = state.sliceDoc(line.from, from)
  if (!/^[ \t>]*[ \t]$/.test(before)) return false
  const indent = indentOfOpening(state, from, text)
  if (indent === null || indent.length >= before.length || !before.startsWith(indent)) return false
  const start = line.from + indent.length
  view.dispatch({
    changes: { from: start, to, insert: text },
    selection: { anchor: start + text.length },
    scrollIntoView: true,
    userEvent: 'input.type',
  })
  return true
})
