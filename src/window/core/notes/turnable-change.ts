import { joinTexts, type NoteEdit } from '#shared/notes/index.ts'
import { fileAt } from '../note-files/known-files.ts'
import type { NoteChange, RewriteOptions } from '../note-files/rewrite-note.ts'

type Rewrite = (path: string, edit: NoteEdit, options: RewriteOptions) => Promise<unknown>

/** Returns what takes a change back by `rewrite`, and makes it again. */
export function turnableChange(
  { path, before, after }: Pick<NoteChange, 'before' | 'after'> & { path: string },
  rewrite: Rewrite,
  options: RewriteOptions,
): NoteChange {
  const file = fileAt(path)
  const turn: NoteChange['turn'] = (way) => {
    const [from, to] = way === 'undo' ? [after, before] : [before, after]
    const edit = (text: string) => {
      // Whoever has emptied the note since doesn't get it back.
      const joined = text && joinTexts(from, to, text)
      if (joined === null) throw new Error('These lines have changed since.')
      return joined
    }
    return rewrite(file.path, edit, { ...options, turn: way })
  }
  return { file, before, after, turn }
}
