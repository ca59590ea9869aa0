import { safeFileName } from '#shared/paths/safe-file-name.ts'

/** A safe file name for an image that is saved into the vault: always a single path segment. */
export function sanitizeImageFilename(name: string): string {
  const segment = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1)
  const dot = segment.lastIndexOf('.')
  const plain = (dot < 0 ? segment : segment.slice(0, dot))
    .replace(/[^\p{L}\p{M}\p{N}_\-. ]/gu, '')
    .replace(/\s+/g, '-')
    .replace(/-{2,}/g, '-')
  const stem = safeFileName(plain)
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
