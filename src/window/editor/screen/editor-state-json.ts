import { historyField } from '@codemirror/commands'
import { foldState } from '@codemirror/language'
import { EditorState, Transaction, type Extension } from '@codemirror/state'
import { registerEditorStateFields, restoreEditorState, saveEditorState } from '#core/stores/index.ts'
import { changesBetween } from '../session/change-between.ts'

const fields = { history: historyField, folds: foldState }
registerEditorStateFields(fields)

interface KeptState {
  doc: string
  path: string
  scrollTop: number
}

/** Keeps undo history, folds and place of a tab's note until the tab shows it again. */
export function keepState(tabId: string, state: EditorState, path: string, scrollTop: number): void {
  saveEditorState(tabId, { toJSON: () => ({ ...(state.toJSON(fields) as object), path, scrollTop }) })
}

export function createState(tabId: string, path: string, text: string, extensions: Extension) {
  const kept = restoreEditorState(tabId)?.json as KeptState | undefined
  // The history of another note would bring that one's text back.
  if (kept && (kept.path === path || (text && kept.doc === text))) {
    try {
      const state = EditorState.fromJSON(kept, { extensions }, fields)
      const { scrollTop } = kept
      if (kept.doc === text) return { state, scrollTop }
      const annotations = Transaction.addToHistory.of(false)
      return { state: state.update({ changes: changesBetween(kept.doc, text), annotations }).state, scrollTop }
    } catch (error) {
      console.warn('[Editor] The kept state cannot be read:', error)
    }
  }
  return { state: EditorState.create({ doc: text, extensions }), scrollTop: 0 }
}
