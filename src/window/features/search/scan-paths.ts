import type { NoteRecord } from '#core/note-files/index.ts'
import { changeBetween } from '#core/workspace/note-list.ts'
import { isMarkdownNotePath } from '#shared/paths/index.ts'

export const passEveryNote = () => true

/**
 * The notes whose text is searched. As long as they are the same, so is the list: every new one starts a search of the
 * whole vault, and the notes of the window change with each save.
 */
export function createScanPaths() {
  let known: string[] = []
  let from: readonly NoteRecord[] | undefined
  return (notes: readonly NoteRecord[], passes: (note: NoteRecord) => boolean): string[] => {
    const isAll = passes === passEveryNote
    if (isAll && from && changeBetween(from, notes) === null) return known
    from = isAll ? notes : undefined
    const paths: string[] = []
    for (const note of notes)
      if (!note.isDirectory && isMarkdownNotePath(note.path) && passes(note)) paths.push(note.path)
    if (paths.length !== known.length || paths.some((path, at) => path !== known[at])) known = paths
    return known
  }
}
