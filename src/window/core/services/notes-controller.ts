import { pathBaseName, pathDirName } from '#shared/paths/index.ts'
import { getRuntime, shell } from '#core/runtime/index.ts'
import { closeTab, moveTabs, openTab } from '#core/stores/tabs.ts'
import { useVault } from '#core/stores/vault-store.ts'
import { setExpanded, setTabs, setUnsaved, useWorkspace } from '#core/stores/workspace-store.ts'
import { ask, say } from '#core/ui/index.ts'
import { createNoteFiles, type NoteResult } from './note-files.ts'
import { displayName } from './note-titles.ts'
import { openEditors } from './open-editors.ts'
import { indexChanged } from './vault-controller.ts'

export const noteFiles = createNoteFiles({
  fs: () => getRuntime().adapters.fs,
  indexNoteContent: shell.indexNoteContent,
  deleteFile: shell.deleteFile,
})

/** Shows a note, and the folders that hold it. */
export function openNote(path: string, beside = false) {
  setTabs((tabs) => openTab(tabs, path, beside))
  const root = useVault.getState().path
  for (let folder = pathDirName(path); root && folder.startsWith(`${root}/`); folder = pathDirName(folder)) {
    if (!useWorkspace.getState().expanded.has(folder)) setExpanded(folder, true)
  }
}

export async function closeNote(path: string) {
  setTabs((tabs) => closeTab(tabs, path))
}

function noteAppeared(path: string, isDirectory: boolean) {
  useVault.getState().index?.add({ name: pathBaseName(path), path, isDirectory, modified: Date.now() })
  indexChanged()
}

export async function createNote(folder = useVault.getState().path, title = 'Untitled', content = ''): Promise<string | null> {
  if (!folder) return null
  const made = await noteFiles.create(folder, title, content)
  if (!made.success) return (say('error', `Could not create the note: ${made.error}`), null)
  noteAppeared(made.path, false)
  openNote(made.path, true)
  return made.path
}

export async function createFolder(parent = useVault.getState().path): Promise<string | null> {
  if (!parent) return null
  const made = await noteFiles.createFolder(parent, 'New Folder')
  if (!made.success) return (say('error', `Could not create the folder: ${made.error}`), null)
  noteAppeared(made.path, true)
  if (parent !== useVault.getState().path) setExpanded(parent, true)
  return made.path
}

/** The last text is saved under the old name first, and never again after. */
export async function renameNote(path: string, newName: string): Promise<NoteResult> {
  const unsaved = await openEditors.flush(path)
  if (unsaved.length) return { success: false, error: 'The note could not be saved.' }
  const result = await openEditors.whileHeld(path, async () => {
    const renamed = await noteFiles.rename(path, newName)
    if (renamed.success) openEditors.rename(path, renamed.path)
    return renamed
  })
  if (!result.success) {
    say('error', result.error)
    return result
  }
  if (result.path !== path) {
    useVault.getState().index?.rename(path, result.path)
    setTabs((tabs) => moveTabs(tabs, path, result.path))
    if (useWorkspace.getState().expanded.has(path)) setExpanded(result.path, true)
    indexChanged()
  }
  return result
}

export async function deleteNote(path: string) {
  const file = useVault.getState().index?.find(path)
  const name = displayName(path)
  const text = file?.isDirectory
    ? `"${name}" and everything in it will be moved to the trash.`
    : `"${name}" will be moved to the trash.`
  if (!(await ask({ title: file?.isDirectory ? 'Delete folder?' : 'Delete note?', text, action: 'Delete', danger: true }))) return
  // The trash then holds the last text.
  await openEditors.flush(path)
  const result = await openEditors.whileHeld(path, async () => {
    const gone = await noteFiles.destroy(path)
    if (gone.success) openEditors.discard(path)
    return gone
  })
  if (!result.success) return void say('error', `Could not delete "${name}": ${result.error}`)
  setUnsaved(path, false)
  useVault.getState().index?.remove(path)
  setTabs((tabs) => moveTabs(tabs, path, null))
  indexChanged()
}

/** A link names a note, with or without folders; one that isn't there yet is offered. */
export function openLinkedNote(target: string, beside = false) {
  const { index, path: root } = useVault.getState()
  const name = target.split('#')[0]!.trim()
  if (!index || !root || !name) return
  const found = index.findNamed(name)
  if (found) openNote(found.path, beside)
  else say('info', `There is no note "${name}" yet`, { label: 'Create', run: () => void createNote(root, name) })
}
