import { noteFileSuffix, pathBaseName } from '#shared/paths/index.ts'

/** The name that people see: without what tells the kind of file. */
export function displayName(path: string): string {
  const name = pathBaseName(path)
  return name.slice(0, name.length - noteFileSuffix(name).length)
}

/** A file name, without suffix, that every file system takes. */
export const sanitizeNoteTitle = (title: string) =>
  title
    .replace(/[/\\?%*:|"<>]/g, '-')
    .slice(0, 100)
    .trim()
    .replace(/\.(md|markdown)$/i, '') || 'Untitled'
