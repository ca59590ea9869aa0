import { isLockedFilePath, LOCKED_FILE_SUFFIX, pathDirName } from '../paths/index.ts'

/** The path under which the text of a field is kept that belongs to no note yet. No file has this path. */
export const draftPath = (vaultPath: string, name: string): string => `${vaultPath}/.yorv/unsaved-${name}`

export const isDraftPath = (path: string): boolean => path.includes('/.yorv/unsaved-')

/**
 * The path under which words are kept that were typed for a note before it was read. Its other unsaved text may still be
 * there. No file has this path.
 */
export const earlyWordsPath = (notePath: string): string =>
  `${notePath}/early words${isLockedFilePath(notePath) ? LOCKED_FILE_SUFFIX : ''}`

/** Returns the note of such a path, and null for all others. */
export const noteOfEarlyWords = (path: string): string | null => {
  const note = pathDirName(path)
  return path === earlyWordsPath(note) ? note : null
}

/** Names the field for a template's text. A new template has no path. */
export const templateDraft = (path = ''): string => `template:${path}`
