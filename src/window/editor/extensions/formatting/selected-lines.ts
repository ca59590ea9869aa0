import type { EditorState } from '@codemirror/state'

/** A selection that ends at the start of a line has nothing of that line. */
export function selectedLineNumbers({ doc, selection }: EditorState): number[] {
  const numbers = new Set<number>()
  for (const { from, to } of selection.ranges) {
    const end = doc.lineAt(to)
    const last = to > from && to === end.from ? end.number - 1 : end.number
    for (let number = doc.lineAt(from).number; number <= last; number++) numbers.add(number)
  }
  return [...numbers].toSorted((a, b) => a - b)
}
