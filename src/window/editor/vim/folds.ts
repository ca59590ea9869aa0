import { foldAll, foldable, foldEffect, unfoldAll, unfoldCode } from '@codemirror/language'
import { Vim, type CodeMirror } from '@replit/codemirror-vim'
import { place, visibleLine } from './lines.ts'

type Editor = Pick<CodeMirror, 'cm6' | 'getCursor' | 'setCursor'>

/** Folds the innermost section or list item in which the cursor is. */
function close({ cm6 }: Editor) {
  const { doc, selection } = cm6.state
  const { head } = selection.main
  for (let { number } = doc.lineAt(head); number > 0; number--) {
    const line = doc.line(number)
    const range = foldable(cm6.state, line.from, line.to)
    if (range && range.to >= head) return cm6.dispatch({ effects: foldEffect.of(range) })
  }
}

const commands: Record<string, (cm: Editor) => void> = {
  za: (cm) => void (unfoldCode(cm.cm6) || close(cm)),
  zc: close,
  zo: ({ cm6 }) => void unfoldCode(cm6),
  zM: ({ cm6 }) => void foldAll(cm6),
  zR: ({ cm6 }) => void unfoldAll(cm6),
}

/** The vim layer has no keys for folds. */
export function addFoldKeys() {
  for (const [keys, run] of Object.entries(commands)) {
    Vim.defineAction(keys, (cm) => {
      run(cm)
      const { line } = cm.getCursor()
      const visible = visibleLine(cm, line)
      // Words typed in a folded line would be seen nowhere.
      if (visible < line) cm.setCursor(place(visible, 0))
    })
    Vim.mapCommand(keys, 'action', keys, {}, { context: 'normal' })
  }
}
