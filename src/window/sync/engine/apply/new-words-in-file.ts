import { newWordsIn } from '#shared/notes/index.ts'
import { isDrawingPath } from '#shared/paths/index.ts'
import type { OpenedFile } from '../codecs/index.ts'
import { isTextPath } from './merge-versions.ts'

/** The words of a note that its older version lacks. Returns null if they can't be told apart, as in a picture. */
export function newWordsInFile(note: OpenedFile, older: OpenedFile): Uint8Array | null {
  if (![note, older].every(({ header: { path } }) => isTextPath(path) && !isDrawingPath(path))) return null
  const decoder = new TextDecoder('utf-8', { fatal: true })
  try {
    const words = newWordsIn(decoder.decode(note.plaintext), decoder.decode(older.plaintext))
    return words === null ? null : new TextEncoder().encode(words)
  } catch (error) {
    if (error instanceof TypeError) return null
    throw error
  }
}
