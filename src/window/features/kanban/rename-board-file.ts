import { boardFileBaseName } from '#core/kanban/index.ts'
import { displayName } from '#core/note-files/note-titles.ts'
import { notesController } from '#core/notes/index.ts'

/**
 * Gives the file the board's new name, which tabs, lists and the search show. A file that the user has named in another
 * way keeps its name.
 */
export async function renameBoardFile(path: string, from: string, to: string): Promise<void> {
  const [file, old, name] = [displayName(path), boardFileBaseName(from), boardFileBaseName(to)]
  if (old === name || !file.startsWith(old) || !/^(?:-\d+)?$/.test(file.slice(old.length))) return
  for (let count = 0; ; count++) {
    const { success, code, error } = await notesController.rename(path, count ? `${name}-${count}` : name)
    if (success) return
    if (code !== 'EEXIST') return console.warn('[kanban] The file keeps its old name:', error)
  }
}
