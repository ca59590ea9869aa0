import type { Text } from '@codemirror/state'
import { Decoration, Direction } from '@codemirror/view'
import { detectLineDirection } from '../setup/line-direction.ts'
import type { PendingDecoration } from './line-context.ts'

export const leftToRight = Decoration.mark({ attributes: { dir: 'ltr' }, bidiIsolate: Direction.LTR })

/** Within an Arabic line, "run()" would read "()run": code and formulas keep their own direction there. */
export function keepLeftToRight(doc: Text, from: number, to: number, decorations: PendingDecoration[]) {
  const line = doc.lineAt(from)
  if (to > line.to || detectLineDirection(line.text) !== 'rtl') return
  decorations.push({ from, to, decoration: leftToRight, priority: 1, overlap: true })
}
