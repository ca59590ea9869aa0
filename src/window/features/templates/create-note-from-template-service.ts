import { getRuntime } from '#core/context/index.ts'
import { captureFolder } from '#core/note-files/new-files.ts'
import { sanitizeNoteTitle } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { applyTemplateChanges, renderTemplateForNote } from '#editor/templates/index.ts'
import { StoredText } from '#shared/notes/index.ts'
import { isNameTaken, LOCKED_FILE_SUFFIX } from '#shared/paths/index.ts'
import { errorText, type IpcResult } from '#shared/result.ts'

export interface NoteFromTemplate {
  /** The template's text. */
  content: string
  title: string
  /** The folder's path in the vault. "." means the vault itself, and an empty text the inbox, if there is one. */
  targetFolder: string
}

interface CreatedNote {
  path: string
  /** How many characters follow the place that the template chose for the cursor. */
  charactersBehind?: number
}

async function create({ content, title, targetFolder }: NoteFromTemplate): Promise<CreatedNote> {
  const { fs } = getRuntime().adapters
  const { vaultPath } = appStore.getState()
  if (vaultPath === null) throw new Error('No vault selected')
  const folder = targetFolder
    ? [vaultPath, ...(targetFolder === '.' ? [] : [targetFolder])].join('/')
    : await captureFolder(fs, vaultPath)
  // Checked before the scripts run, so that users don't answer their questions for nothing.
  const name = `${sanitizeNoteTitle(title)}.md`
  const file = `${folder}/${name}`
  if ((await isNameTaken(fs, file)) || (await isNameTaken(fs, file + LOCKED_FILE_SUFFIX)))
    throw new Error('A note with this name already exists')

  const notePath = targetFolder ? `${targetFolder}/${name}` : name
  const rendered = await renderTemplateForNote({ rawContent: content, notePath, title, vaultPath })
  if (rendered.error) throw new Error(`Template engine failed: ${rendered.error}`)

  if (!(await fs.exists(folder))) await fs.mkdir(folder)
  const request = { title, content: rendered.text, targetDirectory: folder, isQuickCapture: false }
  const { success, path, error } = await notesController.create(request)
  if (!success || !path) throw new Error(error ?? 'Failed to create note')
  const { text, cursorOffset, sideEffects } = rendered
  return {
    path: sideEffects ? await applyTemplateChanges(path, sideEffects) : path,
    charactersBehind: cursorOffset === null ? undefined : new StoredText(text.slice(cursorOffset)).text.length,
  }
}

export const CreateNoteFromTemplateService = {
  /** Returns where the note is, once everything that the template's scripts asked for is done. */
  async call(request: NoteFromTemplate): Promise<IpcResult<CreatedNote>> {
    try {
      return { success: true, ...(await create(request)) }
    } catch (error) {
      console.error('[CreateNoteFromTemplateService] failed:', error)
      return { success: false, error: errorText(error) }
    }
  },
}
