import type { EditorView } from '@codemirror/view'
import type { CodeMirror } from '@replit/codemirror-vim'

export type VimMode = 'normal' | 'insert' | 'visual' | 'visual-line' | 'visual-block' | 'command'

/** The vim extension stores its state in a property of the view. */
export function vimModeOf(view: EditorView): VimMode {
  const { state } = (view as { cm?: CodeMirror }).cm ?? {}
  // Messages are dialogs, too.
  if (state?.dialog?.querySelector('input')) return 'command'
  if (state?.vim?.visualMode) {
    if (state.vim.visualLine) return 'visual-line'
    return state.vim.visualBlock ? 'visual-block' : 'visual'
  }
  return state?.vim?.insertMode ? 'insert' : 'normal'
}
