import { LOCKED_FILE_MESSAGE } from '#shared/paths/index.ts'
import type { FileApi } from '../files/index.ts'
import type { ProtectionSessions } from './sessions.ts'

type Hooks = Pick<ProtectionSessions, 'readProtectedFile' | 'writeProtectedFile'>

/** Texts of protected notes pass through their open session; a locked note reads as a notice. */
export function withProtectedTexts(files: FileApi, { readProtectedFile, writeProtectedFile }: Hooks): FileApi {
  return {
    ...files,
    async readFile(path) {
      const read = await readProtectedFile(path)
      if (!read.handled) return files.readFile(path)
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

/** The same for work that must know a note's real text: a locked one is an error, not a notice. */
export function withProtectedFileHooks(files: FileApi, hooks: Hooks): FileApi {
  const open = withProtectedTexts(files, hooks)
  return {
    ...open,
    async readFile(path) {
      const text = await open.readFile(path)
      if (text === LOCKED_FILE_MESSAGE && (await hooks.readProtectedFile(path)).handled) {
        throw new Error('This file is locked. Unlock it to change its tasks.')
      }
      return text
    },
  }
}
