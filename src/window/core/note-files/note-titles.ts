import { pathBaseName } from '#shared/paths/index.ts'
import { stripKnownNoteSuffix } from './note-paths.ts'

/** The name that people see: without the file's ending. */
export const displayName = (path: string): string => stripKnownNoteSuffix(pathBaseName(path))
