import { forwardSlashPath, isAtOrBelow } from './path-text.ts'

/** The folder in which a note's attachments are stored, by the settings for it. */
export function attachmentFolderFor(
  vaultPath: string,
  mode: string | undefined,
  notePath?: string | null,
  subfolder?: string,
): string {
  const beside = mode === 'same' || mode === 'subfolder'
  const ofVault = `${vaultPath}${separatorOf(vaultPath)}attachments`
  if (!beside || !notePath) return ofVault
  const separator = separatorOf(notePath)
  const end = notePath.lastIndexOf(separator)
  const noteFolder = end > 0 ? notePath.slice(0, end) : notePath
  if (mode === 'same') return noteFolder
  const parts = noteFolder.split(separator)
  for (const part of (subfolder || 'assets').split(/[\\/]/)) {
    if (part === '..') parts.pop()
    else if (part && part !== '.') parts.push(part)
  }
  const folder = parts.join(separator)
  // From the top of the vault, "../pictures" leads out of it, where no note could show its pictures.
  return isAtOrBelow(forwardSlashPath(folder), forwardSlashPath(vaultPath)) ? folder : ofVault
}

const separatorOf = (path: string) => (path.includes('\\') ? '\\' : '/')
