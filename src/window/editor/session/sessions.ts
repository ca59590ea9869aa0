import type { ChangeDesc } from '@codemirror/state'
import { create } from 'zustand'
import { notesController } from '#core/notes/index.ts'
import { onboardingExperiment } from '#core/telemetry/index.ts'
import { appStore, isUnlocked, setUnsaved, uiController } from '#core/workspace/index.ts'
import { notSaved, onNoteChanged, registerSession, tellFailure, tellOtherKept } from '#core/open-files/index.ts'
import { requireAppBridge } from '#core/runtime/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { vaultFileEvents } from '#core/vault/index.ts'
import type { NoteText } from '#shared/notes/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { NoteSession } from './note-session.ts'
import type { NoteSessionPorts, NoteViewer, SaveTrigger } from './note-session-ports.ts'
import { createNoteOfCopy, unsavedCopies } from './unsaved-copies.ts'

/** The notes that are being saved at this moment. */
export const savingNotes = create<{ paths: ReadonlySet<string> }>(() => ({ paths: new Set() }))

function setSaving(path: string, saving: boolean) {
  const paths = new Set(savingNotes.getState().paths)
  if (saving) paths.add(path)
  else paths.delete(path)
  savingNotes.setState({ paths })
}

const failures: Record<SaveTrigger, string | null> = {
  auto: notSaved('note'),
  manual: notSaved('note'),
  leave: 'This note could not be saved before navigation',
  // The caller reports these failures.
  step: null,
  registry: null,
}

const sessions = new Map<NoteSession, () => void>()
const opening = new Map<string, Promise<NoteSession | null>>()

const find = (path: string) => [...sessions.keys()].find((session) => session.path === path)

const MOST_VERSIONS = 200
/** What ended sessions changed, by the version of the file that each of them left. */
const ownChanges = new Map<string, ChangeDesc>()

/**
 * Ends a session when no editor shows the note and its text is saved, so that no word of it stays in memory. An anchor
 * keeps the session open for a text that is still to come, unless the note was locked.
 */
function forgetIfDone(session: NoteSession) {
  if (session.viewers.size || session.unsaved) return
  if (session.isHeld && isUnlocked(session.path)) return
  session.end()
  const { version, own } = session.ownChanges
  if (version !== null && !own.empty) ownChanges.set(version, own)
  if (ownChanges.size > MOST_VERSIONS) ownChanges.delete(ownChanges.keys().next().value!)
  sessions.get(session)?.()
  sessions.delete(session)
}

/** The first key is drawn before the window shows that the note has changes. */
const tellDelay = 100

const read = (path: string, known?: string) => requireAppBridge().readNoteText(path, { known })

function start(path: string, stored: NoteText): NoteSession {
  let telling: ReturnType<typeof setTimeout> | undefined
  const ports: NoteSessionPorts = {
    read,
    write(to, text, given) {
      // This text was typed by the user, even if it is saved at once.
      onboardingExperiment.edited(to, text)
      return notesController.save(to, text, given)
    },
    saveDelay: () => settingsStore.getState().getSetting('editor.autoSaveDelay'),
    keep: unsavedCopies.keep,
    forget: (from) => void unsavedCopies.forget(from),
    onSaving: setSaving,
    onUnsaved(changed, unsaved) {
      clearTimeout(telling)
      if (unsaved) {
        telling = setTimeout(() => setUnsaved(changed, true), tellDelay)
        return
      }
      setUnsaved(changed, false)
      queueMicrotask(() => forgetIfDone(session))
    },
    onFailure(_path, trigger, error) {
      const message = failures[trigger]
      if (message) tellFailure(error, message, 'text')
    },
    onOtherKept: (copy) => tellOtherKept('note', copy),
    onReleased: () => forgetIfDone(session),
    onResult(trigger, outcome) {
      if (trigger === 'auto' || trigger === 'manual') notesController.editorSaveCompleted({ trigger, outcome })
    },
  }
  const session = new NoteSession(path, stored, ports, ownChanges.get(stored.version))
  sessions.set(session, registerSession(session, 'note'))
  return session
}

/** Brings back unsaved text after a crash of the page or the program. */
async function restore(session: NoteSession) {
  const { path, text } = session
  const copy = await unsavedCopies.find(path, text)
  if (!copy || session.unsaved) return
  const { change, fits } = copy
  if (fits) return session.change(change)
  // The file has changed since, so the words have no certain place in it.
  if (change.insert.trim()) {
    // Words of a protected note are never copied into another note.
    if (isLockedFilePath(path)) {
      uiController.showToast('Text that was not saved is now at the end of this note', 'warning')
      return session.change({ from: text.length, to: text.length, insert: `\n\n${change.insert}` })
    }
    if (!(await createNoteOfCopy(path, change.insert))) return
  }
  await unsavedCopies.forget(path)
}

async function readSession(path: string): Promise<NoteSession | null> {
  const stored = await read(path)
  const known = find(path)
  if (known || stored === null) return known ?? null
  const session = start(path, stored)
  await restore(session)
  return session
}

/** Opens the note's session, or joins the one that other editors use. Returns null if the note can't be read. */
export async function joinNote(path: string, viewer: NoteViewer): Promise<NoteSession | null> {
  followFiles()
  let session = find(path)
  if (!session) {
    const reading = opening.get(path) ?? readSession(path).finally(() => opening.delete(path))
    opening.set(path, reading)
    const opened = await reading.catch((error) => console.error('Error loading file:', error))
    if (!opened) return null
    // The other editors may have closed the session meanwhile.
    if (!sessions.has(opened)) return joinNote(path, viewer)
    session = opened
  }
  session.viewers.add(viewer)
  return session
}

export function leaveNote(session: NoteSession, viewer: NoteViewer): void {
  session.viewers.delete(viewer)
  // If the text can't be saved, the session keeps it and shows it when the note is opened again.
  void session.save('leave').then(() => forgetIfDone(session))
}

let isFollowing = false

function followFiles() {
  if (isFollowing) return
  isFollowing = true
  onNoteChanged(({ path, version }) => void find(path)?.fileChanged(version))
  // Another program may have moved the note.
  vaultFileEvents.onFileDeleted(({ path }) => void find(path)?.fileChanged())
  appStore.subscribe(({ unlockedProtectedRoots: roots }, before) => {
    if (roots !== before.unlockedProtectedRoots) [...sessions.keys()].forEach(forgetIfDone)
  })
}
