import type { EditorView } from '@codemirror/view'
import { endOfRename, pathOnDisk } from '#core/note-files/new-files.ts'

interface ActiveEditor {
  readonly view: EditorView
  readonly path: string | null
  /** Where the cursor is, be it in the text or in a table's cell. */
  readonly place: number
  untilRead(): Promise<void>
}

let active: ActiveEditor | null = null

/** The editor that the user last worked in, whichever pane shows it. */
export const getActiveEditorView = (): EditorView | null => active?.view ?? null
/** The path for what needs the note's name. A note that the user has just made or renamed still has another one. */
export async function activePathOnceNamed(): Promise<string | null> {
  await active?.untilRead()
  if (active?.path) await endOfRename(await pathOnDisk(active.path))
  return active?.path ?? null
}

/** Where the user last worked in this note, if its editor still shows it. */
export const activePlaceIn = (path: string): number | null => (active?.path === path ? active.place : null)

export function setActiveEditor(editor: ActiveEditor | null): void {
  active = editor
}
