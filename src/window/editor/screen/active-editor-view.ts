import type { EditorView } from '@codemirror/view'

let active: EditorView | null = null

/** The editor that the user last worked in, whichever pane shows it. */
export const getActiveEditorView = (): EditorView | null => active

export function setActiveEditorView(view: EditorView | null): void {
  active = view
}
