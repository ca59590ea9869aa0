import { deletionQuestion, notesController } from '#core/controllers/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore, editorPanelsStore, findNote } from '#core/stores/index.ts'
import { ask, say } from '#core/ui/index.ts'
import { displayName } from '#core/services/note-titles.ts'
import { noteRecords } from '#core/services/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { setExpanded, useShell } from './shell-store.ts'

export const openNote = (path: string, beside = false, source?: string) => notesController.open(path, beside, source)

/** In a tab of its own, with its name to be written first. */
export async function createNote(folder?: string): Promise<void> {
  const title = settingsStore.getState().getSetting('files.newNoteName') || 'Untitled'
  const made = await notesController.create({ title, content: '', targetDirectory: folder, telemetry: { created: true } })
  if (!made.success || !made.path) return void say('error', `Could not create the note: ${made.error}`)
  editorPanelsStore.getState().setNewlyCreatedNotePath(made.path)
  openNote(made.path, true)
}

export async function createFolder(parent = appStore.getState().vaultPath): Promise<string | null> {
  if (!parent) return null
  const made = await notesController.createFolder(parent)
  if (!made.success || !made.path) return (say('error', `Could not create the folder: ${made.error}`), null)
  notesController.addNote({ ...noteRecords.fromPath(made.path), name: pathBaseName(made.path), isDirectory: true })
  if (parent !== appStore.getState().vaultPath) setExpanded(parent, true)
  return made.path
}

export async function renameNote(path: string, newName: string): Promise<void> {
  const result = await notesController.rename(path, newName)
  if (!result.success) return void say('error', result.error ?? 'Could not rename the note')
  if (result.newPath && useShell.getState().expanded.has(path)) setExpanded(result.newPath, true)
}

export async function deleteNote(path: string): Promise<void> {
  const name = displayName(path)
  const { title, message, buttons } = deletionQuestion('item', name)
  const mustAsk = settingsStore.getState().getSetting('files.confirmDelete')
  if (mustAsk && !(await ask({ title, text: message, action: buttons[1], danger: true }))) return
  const deleted = await notesController.delete(path, { closeTabs: true, refresh: findNote(appStore.getState().notes, path)?.isDirectory })
  if (!deleted) say('error', `Could not delete "${name}"`)
}
