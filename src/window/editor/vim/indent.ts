import { Vim } from '@replit/codemirror-vim'
import { shiftLines } from '../extensions/lists/index.ts'
import { lastFoldedLine, place } from './lines.ts'

type Operator = Parameters<typeof Vim.defineOperator>[1]

const shift: Operator = function (this: Record<'indent', Operator>, cm, args, ranges, ...given) {
  const { visualMode, visualBlock } = cm.state.vim
  if (visualBlock) return this.indent(cm, args, ranges, ...given)
  const { anchor, head } = ranges[0]!
  const first = anchor.line
  const last = args.linewise ? lastFoldedLine(cm, head.line - 1) : head.line
  const numbers = Array.from({ length: last - first + 1 }, (_, index) => first + index + 1)
  const { doc } = cm.cm6.state
  const filled = numbers.filter((number) => number <= doc.lines && doc.line(number).length)
  for (let left = visualMode ? (args.repeat ?? 1) : 1; left > 0; left--)
    shiftLines(cm.cm6, filled, args.indentRight ? 1 : -1)
  return place(first, cm.getLine(first).search(/\S|$/))
}

/** The vim layer always shifts by a tab, also code that is indented with blanks, and writes it into empty lines, too. */
export function shiftAsWritten() {
  Vim.defineOperator('shift', shift)
  for (const key of '<>') Vim.mapCommand(key, 'operator', 'shift', { indentRight: key === '>' }, {})
  Vim.defineAction('indent', ({ cm6 }, { indentRight }) => {
    const { doc, selection } = cm6.state
    shiftLines(cm6, [doc.lineAt(selection.main.head).number], indentRight ? 1 : -1)
  })
}
