import { notesController } from '#core/notes/index.ts'
import { appStore, findNote } from '#core/workspace/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import type { TemplateRunContext } from './types.ts'

const isOpenNote = ({ path, isDirectory }: { path: string; isDirectory: boolean }) =>
  !isDirectory && !isLockedFilePath(path)

/** What scripts see of the vault: its notes, but no protected ones, whose words they could write into others. */
export function vaultForScripts(): Required<Pick<TemplateRunContext, 'notesIndex' | 'readFile'>> {
  const { notes } = appStore.getState()
  return {
    notesIndex: notes.filter(isOpenNote),
    async readFile(path) {
      const note = findNote(notes, path)
      return note && isOpenNote(note) ? notesController.read(path) : null
    },
  }
}
