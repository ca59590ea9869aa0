import { Vim } from '@replit/codemirror-vim'
import { lastFoldedLine, place } from './lines.ts'
import { onLetter } from './whole-lines.ts'

type Action = Parameters<typeof Vim.defineAction>[1]
type Paste = (this: { continuePaste(...given: unknown[]): void }, ...given: Parameters<Action>) => void

const paste: Paste = function (cm, options, vim) {
  const { registerName, after, repeat = 1 } = options as { registerName?: string; after?: boolean; repeat?: number }
  const registers = Vim.getRegisterController()
  const register = registers.getRegister(registerName)
  const { unnamedRegister } = registers
  const write = (text: string) => {
    const { visualMode, visualLine } = vim
    const { line } = cm.getCursor('start')
    const end = cm.getCursor('end').line
    const last = lastFoldedLine(cm, end)
    if (register.linewise && !visualMode && after && last > line) {
      // Between a line and what is folded away below it, the text would tear a section.
      cm.replaceRange(`\n${text.replace(/\n$/, '')}`.repeat(repeat), place(last, Infinity))
      return cm.setCursor(last + 1, text.search(/\S|$/))
    }
    const replaced = cm.getRange(place(line, 0), place(last, Infinity))
    if (visualLine && text) cm.replaceRange('', place(end, Infinity), place(last, Infinity))
    this.continuePaste(cm, options, vim, text, register)
    const isWithinLine = !register.linewise && !register.blockwise && !text.includes('\n')
    if (text && isWithinLine && !after && !visualMode) {
      // The vim layer goes behind the text, and the next "p" would write one letter too far.
      const { line, ch } = cm.getCursor()
      cm.setCursor(onLetter(cm, place(line, ch - 1)))
    }
    if (!visualLine || !text) return
    // The vim layer forgets that the replaced text was whole lines, and may go to the line above.
    unnamedRegister.setText(`${replaced}\n`, true)
    cm.setCursor(line, 0)
  }
  if (registerName !== '+') return write(register.toString())
  void navigator.clipboard.readText().then((text) => {
    if (text !== register.toString()) register.setText(text, text.endsWith('\n'))
    write(text)
  })
}

/**
 * After "+yy, the vim layer takes everything in the clipboard for whole lines, and cuts off its last letter. It also knows
 * nothing of folds.
 */
export const pasteWhole = () => Vim.defineAction('paste', paste as unknown as Action)
