import { noteFileSuffix, pathBaseName } from '#shared/paths/index.ts'
import { stripKnownNoteSuffix } from './note-paths.ts'

/** The name that people see: without the file's ending. */
export const displayName = (path: string): string => stripKnownNoteSuffix(pathBaseName(path))

/** The file name for a title that the user has typed for the note at this path. A slash would lead into a folder. */
export const fileNameFor = (title: string, path: string): string =>
  title.replace(/[/\\]/g, '-') + (noteFileSuffix(path) || '.md')
