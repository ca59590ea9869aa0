import type { FileApi } from '../files/index.ts'
import { readableText } from '../note-texts/decode-note.ts'
import type { ProtectionSessions } from './sessions.ts'

type Hooks = Pick<ProtectionSessions, 'readProtectedFile' | 'writeProtectedFile'>

/**
 * Texts of protected notes pass through their open session; a locked note reads as a notice. For showing, not for
 * writing back.
 */
export function withProtectedTexts(files: FileApi, { readProtectedFile, writeProtectedFile }: Hooks): FileApi {
  return {
    ...files,
    async readFile(path) {
      const read = await readProtectedFile(path)
      if (!read.handled) return readableText(await files.readFileBytes(path))
      if (read.content === null) throw new Error('This file is not readable.')
      return read.content
    },
    async writeFile(path, text) {
      const { handled, ok } = await writeProtectedFile(path, text)
      if (!handled) return files.writeFile(path, text)
      if (!ok) throw new Error('This file is locked and cannot be written.')
    },
  }
}
