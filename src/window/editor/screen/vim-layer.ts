import type { Extension } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { Vim, vim } from '@replit/codemirror-vim'
import { gatherReplacements } from './vim-replacements.ts'

const saves = new WeakMap<EditorView, () => void>()

gatherReplacements()
// They only repeat "j" and "k", and would take the keys for a new note and the command palette.
for (const keys of ['<C-n>', '<C-p>']) Vim.unmap(keys, undefined as never)
Vim.defineEx('write', 'w', ({ cm6 }) => saves.get(cm6)?.())

/** Vim keys for one editor. ":w" saves the note. */
export function vimLayer(view: EditorView, save: () => void): Extension {
  saves.set(view, save)
  return vim()
}
