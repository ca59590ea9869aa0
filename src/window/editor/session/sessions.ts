import type { EditorState } from '@codemirror/state'
import { notesController, vaultFileEvents } from '#core/controllers/index.ts'
import { openEditorRegistry, type OpenEditorEntry } from '#core/services/index.ts'
import { isAtOrBelow } from '#core/models/index.ts'
import { displayName } from '#core/services/note-titles.ts'
import { appStore, setUnsaved } from '#core/stores/index.ts'
import { say } from '#core/ui/index.ts'
import { NoteSession } from './note-session.ts'

/** A note as it was left: its text on the way to the disk, its undo history and its place. */
export interface OpenNote {
  session: NoteSession
  state?: EditorState
  scrolled: number
  /** Takes it out of the open editors. */
  remove(): void
  /** Puts a text in the place of the shown one, as an edit of the user or not; set while a view shows the note. */
  show?(text: string, asEdit: boolean): void
}

const open = new Set<OpenNote>()

const find = (path: string) => [...open].find((note) => note.session.path === path)

/** Notes without a tab are forgotten once their text is on the disk. */
export function forgetClosedNotes() {
  const { tabs } = appStore.getState()
  for (const note of open) {
    const { path, unsaved } = note.session
    if (note.show || unsaved || tabs.some((tab) => tab.path === path)) continue
    open.delete(note)
    note.remove()
  }
}

/** Fail instead of answering nothing, so that no text is lost unnoticed. */
async function read(path: string): Promise<string> {
  const text = await notesController.read(path)
  if (text === null) throw new Error('The note could not be read')
  return text
}

async function write(path: string, text: string): Promise<void> {
  if (!(await notesController.write(path, text, { index: true }))) throw new Error('The note could not be written')
}

const asOpenEditor = (session: NoteSession): OpenEditorEntry => {
  let held = false
  return {
    path: () => session.path,
    lock: (locked) => session.hold((held = locked)),
    async flush(accepts) {
      if (!accepts(session.path)) return
      // A held note refuses to save.
      session.hold(false)
      const saved = await session.flush()
      session.hold(held)
      if (!saved) throw new Error('The note could not be saved')
    },
    rename(oldPath, newPath) {
      if (isAtOrBelow(session.path, oldPath)) session.follow(newPath + session.path.slice(oldPath.length))
    },
  }
}

export async function openNoteSession(path: string): Promise<OpenNote> {
  forgetClosedNotes()
  const known = find(path)
  if (known) return known
  const text = await read(path)
  // A quick double click asks twice.
  const meanwhile = find(path)
  if (meanwhile) return meanwhile
  const note: OpenNote = {
    scrolled: 0,
    remove: () => {},
    session: new NoteSession(path, text, {
      read,
      write,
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
  note.remove = openEditorRegistry.register(asOpenEditor(note.session))
  followFiles()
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

let isFollowing = false

/** Notes wait in their tabs while something else is shown, and must not grow old there. */
function followFiles() {
  if (isFollowing) return
  isFollowing = true
  // Many programs replace a file instead of writing into it.
  for (const follow of [vaultFileEvents.onFileAdded, vaultFileEvents.onFileChanged]) follow(({ path }) => void noteFileChanged(path))
}
