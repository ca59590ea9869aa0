/** The folder in which a note's attachments are stored, by the settings for it. */
export function attachmentFolderFor(
  vaultPath: string,
  mode: string | undefined,
  notePath?: string | null,
  subfolder?: string,
): string {
  const beside = mode === 'same' || mode === 'subfolder'
  if (!beside || !notePath) return `${vaultPath}${separatorOf(vaultPath)}attachments`
  const separator = separatorOf(notePath)
  const end = notePath.lastIndexOf(separator)
  const noteFolder = end > 0 ? notePath.slice(0, end) : notePath
  return mode === 'same' ? noteFolder : `${noteFolder}${separator}${subfolder || 'assets'}`
}

const separatorOf = (path: string) => (path.includes('\\') ? '\\' : '/')
