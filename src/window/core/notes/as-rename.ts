import { pathBaseName } from '#shared/paths/index.ts'
import { fileAt } from '../note-files/known-files.ts'
import { displayName } from '../note-files/note-titles.ts'
import { asFileAct } from '../workspace/user-acts.ts'
import { notesController } from './notes-controller.ts'

/** Must be around each rename by the user, so that Ctrl+Z takes back the name and not the last words of the open note. */
export function asRename(path: string, newName: string, renaming: Promise<boolean>): Promise<boolean> {
  const [file, oldName] = [fileAt(path), pathBaseName(path)]
  return asFileAct(renaming, async (way) => {
    const { success, error } = await notesController.rename(file.path, way === 'undo' ? oldName : newName)
    if (!success) throw new Error(error)
    return `Renamed to "${displayName(file.path)}"`
  })
}
