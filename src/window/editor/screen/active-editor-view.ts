import type { EditorView } from '@codemirror/view'

interface ActiveEditor {
  readonly view: EditorView
  readonly path: string | null
}

let active: ActiveEditor | null = null

/** The editor that the user last worked in, whichever pane shows it. */
export const getActiveEditorView = (): EditorView | null => active?.view ?? null
/** The path of the note in this editor. */
export const getActiveEditorPath = (): string | null => active?.path ?? null

/** Where the user last worked in this note, if its editor still shows it. */
export const activePlaceIn = (path: string): number | null =>
  active?.path === path ? active.view.state.selection.main.head : null

export function setActiveEditor(editor: ActiveEditor | null): void {
  active = editor
}
