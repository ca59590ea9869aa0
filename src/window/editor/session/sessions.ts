import type { EditorState } from '@codemirror/state'
import { noteFiles } from '#core/services/notes-controller.ts'
import { onNoteChanged } from '#core/services/vault-controller.ts'
import { displayName } from '#core/services/note-titles.ts'
import { openEditors } from '#core/services/open-editors.ts'
import { setUnsaved, useWorkspace } from '#core/stores/workspace-store.ts'
import { say } from '#core/ui/index.ts'
import { NoteSession } from './note-session.ts'

/** A note as it was left: its text on the way to the disk, its undo history and its place. */
export interface OpenNote {
  session: NoteSession
  state?: EditorState
  scrolled: number
  /** Puts a text in the place of the shown one, as an edit of the user or not; set while a view shows the note. */
  show?(text: string, asEdit: boolean): void
}

const open = new Set<OpenNote>()

const find = (path: string) => [...open].find((note) => note.session.path === path)

/** Notes without a tab are forgotten once their text is on the disk. */
function forgetClosed() {
  const tabs = useWorkspace.getState().tabs.open
  for (const note of open) {
    const { path, unsaved } = note.session
    if (note.show || unsaved || tabs.includes(path)) continue
    open.delete(note)
    openEditors.remove(path, note.session)
  }
}

export async function openNoteSession(path: string): Promise<OpenNote> {
  forgetClosed()
  const known = find(path)
  if (known) return known
  const text = await noteFiles.read(path)
  // A quick double click asks twice.
  const meanwhile = find(path)
  if (meanwhile) return meanwhile
  const note: OpenNote = {
    scrolled: 0,
    session: new NoteSession(path, text, {
      read: noteFiles.read,
      write: noteFiles.write,
      onUnsaved: setUnsaved,
      onFailure(failed, error) {
        console.error('[Editor] save failed:', error)
        say('error', `"${displayName(failed)}" could not be saved. Its text is kept here.`, {
          label: 'Try again',
          run: () => void note.session.flush(),
        })
      },
      onConflict(changed, theirs) {
        say('warning', `"${displayName(changed)}" was also changed outside. Your text is kept.`, {
          label: 'Use the other',
          run: () => note.show?.(theirs, true),
        })
      },
    }),
  }
  open.add(note)
  openEditors.register(path, note.session)
  return note
}

async function noteFileChanged(path: string) {
  const note = find(path)
  if (!note) return
  try {
    const text = await note.session.fileChanged()
    if (text === null) return
    if (note.show) note.show(text, false)
    else note.state = undefined
  } catch (error) {
    console.warn('[Editor] reload failed:', error)
  }
}

// Notes wait in their tabs while something else is shown, and must not grow old there.
onNoteChanged((path) => void noteFileChanged(path))
