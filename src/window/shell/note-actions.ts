import { deletionQuestion, notesController } from '#core/controllers/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore, findNote } from '#core/stores/index.ts'
import { ask, say } from '#core/ui/index.ts'
import { displayName } from '#core/services/note-titles.ts'
import { setExpanded, useShell } from './shell-store.ts'

export const openNote = (path: string, beside = false, source?: string) => notesController.open(path, beside, source)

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
