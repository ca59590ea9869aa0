import { foldedRanges } from '@codemirror/language'
import type { EditorState } from '@codemirror/state'
import type { TextRange } from '#editor/dialect/index.ts'

/** Returns the folded range that begins on a line. */
export function foldedAt(state: EditorState, line: TextRange): TextRange | null {
  let found: TextRange | null = null
  foldedRanges(state).between(line.from, line.to, (from, to) => {
    if (from >= line.from && from <= line.to) found ??= { from, to }
  })
  return found
}

/** Returns the outermost folded range that ends at a position. */
export function foldEndingAt(state: EditorState, position: number): TextRange | undefined {
  const folds: TextRange[] = []
  foldedRanges(state).between(position, position, (from, to) => {
    if (to === position) folds.push({ from, to })
  })
  return folds.sort((one, other) => one.from - other.from)[0]
}

/** Returns the end of a line, with the lines that are folded away below it. */
export const foldedLineEnd = (state: EditorState, line: TextRange): number =>
  state.doc.lineAt(foldedAt(state, line)?.to ?? line.to).to
