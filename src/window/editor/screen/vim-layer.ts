import type { Extension } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { Vim, vim } from '@replit/codemirror-vim'
import { gatherReplacements } from './vim-replacements.ts'

const saves = new WeakMap<EditorView, () => void>()

gatherReplacements()
Vim.defineEx('write', 'w', ({ cm6 }) => saves.get(cm6)?.())

/** Vim keys for one editor. ":w" saves the note. */
export function vimLayer(view: EditorView, save: () => void): Extension {
  saves.set(view, save)
  return vim()
}
