import type { ChangeDesc } from '@codemirror/state'
import { create } from 'zustand'
import { notesController } from '#core/notes/index.ts'
import { onboardingExperiment } from '#core/telemetry/index.ts'
import { appStore, isUnlocked, setUnsaved, uiController } from '#core/workspace/index.ts'
import { notSaved, onNoteChanged, registerSession, tellFailure, tellOtherKept } from '#core/open-files/index.ts'
import { requireAppBridge } from '#core/runtime/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import type { NoteText } from '#shared/notes/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { NoteSession, type NoteSessionPorts, type NoteViewer, type SaveTrigger } from './note-session.ts'
import { createNoteOfCopy, unsavedCopies } from './unsaved-copies.ts'

/** Notes whose text is on its way to the disk just now. */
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
  // The caller knows what it means.
  step: null,
  registry: null,
}

const sessions = new Map<NoteSession, () => void>()
const opening = new Map<string, Promise<NoteSession | null>>()

const find = (path: string) => [...sessions.keys()].find((session) => session.path === path)

const MOST_VERSIONS = 200
/** By the version in which a session left its file: what other programs may not have read yet. */
const ownChanges = new Map<string, ChangeDesc>()

/**
 * No word of a note stays in memory once no editor shows it and its text is on the disk. Only a text that is still to come
 * holds the note for longer, unless it is locked.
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

/** The window shows that a note has changes once the first key is on the page. */
const tellDelay = 100

const read = (path: string, known?: string) => requireAppBridge().readNoteText(path, { known })

function start(path: string, stored: NoteText): NoteSession {
  let telling: ReturnType<typeof setTimeout> | undefined
  const ports: NoteSessionPorts = {
    read,
    write(to, text, given) {
      // What comes from here was typed, however soon it is saved.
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

/** Brings back what was typed before the page or the program ended without a word. */
async function restore(session: NoteSession) {
  const { path, text } = session
  const copy = await unsavedCopies.find(path, text)
  if (!copy || session.unsaved) return
  const { change, fits } = copy
  if (fits) return session.change(change)
  // The file has gone on since, and nobody can tell where the words belong.
  if (change.insert.trim()) {
    // Those of a protected note never go into another.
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

/** Joins the editors that show this note, if there are any; null when it cannot be read. */
export async function joinNote(path: string, viewer: NoteViewer): Promise<NoteSession | null> {
  followFiles()
  let session = find(path)
  if (!session) {
    const reading = opening.get(path) ?? readSession(path).finally(() => opening.delete(path))
    opening.set(path, reading)
    const opened = await reading.catch((error) => console.error('Error loading file:', error))
    if (!opened) return null
    // Others may have left it again meanwhile.
    if (!sessions.has(opened)) return joinNote(path, viewer)
    session = opened
  }
  session.viewers.add(viewer)
  return session
}

export function leaveNote(session: NoteSession, viewer: NoteViewer): void {
  session.viewers.delete(viewer)
  // The text is kept here when it cannot be saved, and shown again with the note.
  void session.save('leave').then(() => forgetIfDone(session))
}

let isFollowing = false

function followFiles() {
  if (isFollowing) return
  isFollowing = true
  onNoteChanged(({ path, version }) => void find(path)?.fileChanged(version))
  appStore.subscribe(({ unlockedProtectedRoots: roots }, before) => {
    if (roots !== before.unlockedProtectedRoots) [...sessions.keys()].forEach(forgetIfDone)
  })
}
