import { newCardsIn } from '#shared/brainstorm/index.ts'
import { newWordsIn } from '#shared/notes/index.ts'
import { isBoardPath, isDrawingPath } from '#shared/paths/index.ts'
import type { OpenedFile } from '../codecs/index.ts'
import { isTextPath } from './merge-versions.ts'

/** The words of a note or board that its older version lacks. Returns null if they can't be told apart, as in a picture. */
export function newWordsInFile(file: OpenedFile, older: OpenedFile): Uint8Array | null {
  const paths = [file.header.path, older.header.path]
  const areTexts = paths.every((path) => isTextPath(path) && !isDrawingPath(path))
  if (!areTexts && !paths.every(isBoardPath)) return null
  const decoder = new TextDecoder('utf-8', { fatal: true })
  try {
    const [text, before] = [file, older].map(({ plaintext }) => decoder.decode(plaintext))
    const words = (areTexts ? newWordsIn : newCardsIn)(text!, before!)
    return words === null ? null : new TextEncoder().encode(words)
  } catch (error) {
    // It is no UTF-8, or no board.
    if (error instanceof TypeError || error instanceof SyntaxError) return null
    throw error
  }
}
