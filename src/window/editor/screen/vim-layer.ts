import type { Extension } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { Vim, vim } from '@replit/codemirror-vim'
import { gatherReplacements } from './vim-replacements.ts'

const saves = new WeakMap<EditorView, () => void>()

gatherReplacements()
// They only repeat "j" and "k", and would take the keys for a new note and the command palette.
for (const keys of ['<C-n>', '<C-p>']) Vim.unmap(keys, undefined as never)

type VimAction = Parameters<typeof Vim.defineAction>[1]
type VimActions = Record<'enterInsertMode' | 'newLineAndEnterInsertMode', VimAction>

/**
 * The "O" of the vim layer first moves the cursor to the line above. Where that line is hidden, the cursor stays, and the
 * next words would go into the line below the new one.
 */
function newLineAbove(this: VimActions, ...[cm, options, vim]: Parameters<VimAction>) {
  const { line } = cm.getCursor()
  cm.setCursor(line - 1, 0)
  const isHiddenAbove = line > 0 && cm.getCursor().line === line
  cm.setCursor(line, 0)
  if (!isHiddenAbove) return this.newLineAndEnterInsertMode(cm, options, vim)
  cm.replaceRange('\n', { line, ch: 0 })
  cm.setCursor(line, 0)
  this.enterInsertMode(cm, options, vim)
}
Vim.defineAction('newLineAbove', newLineAbove as VimAction)
const editing = { isEdit: true, interlaceInsertRepeat: true, context: 'normal' }
Vim.mapCommand('O', 'action', 'newLineAbove', {}, editing)

Vim.defineEx('write', 'w', ({ cm6 }) => saves.get(cm6)?.())

/** Vim keys for one editor. ":w" saves the note. */
export function vimLayer(view: EditorView, save: () => void): Extension {
  saves.set(view, save)
  return vim()
}
