/** A safe file name for an image that is saved into the vault: always a single path segment. */
export function sanitizeImageFilename(name: string): string {
  const segment = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1)
  const dot = segment.lastIndexOf('.')
  const stem = (dot < 0 ? segment : segment.slice(0, dot))
    .replace(/[^A-Za-z0-9_\-. ]/g, '')
    .replace(/\s+/g, '-')
    .replace(/-{2,}/g, '-')
    .slice(0, 100)
  // The extension comes from outside as well; and ".." must not come out as the folder above.
  const extension =
    dot < 0
      ? ''
      : segment
          .slice(dot)
          .toLowerCase()
          .replace(/[^a-z0-9.]/g, '')
  return (/^\.*$/.test(stem) ? 'image' : stem) + (extension === '.' ? '' : extension)
}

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
