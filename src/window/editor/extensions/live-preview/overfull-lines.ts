import type { Text } from '@codemirror/state'

const MOST_IN_LINE = 600

/**
 * The browser takes seconds to draw a line of thousands of pieces, and as long again for each change of it. Of each
 * line the first ones are kept, and its rest is shown as it is written. The pieces of a line stand together;
 * `countBefore` tells how many of it come before those that are given.
 */
export function withoutOverfull<Piece extends { from: number }>(
  pieces: readonly Piece[],
  doc: Text,
  countBefore: (lineStart: number, from: number) => number = () => 0,
): readonly Piece[] {
  let line = { from: 0, to: -1 }
  let count = 0
  return pieces.filter(({ from }) => {
    if (from < line.from || from > line.to) {
      line = doc.lineAt(from)
      count = countBefore(line.from, from)
    }
    return ++count <= MOST_IN_LINE
  })
}
