import { isAtOrBelow, isBelow } from '#shared/paths/index.ts'
import type { FsDriver } from '../runtime/files.ts'

const IMAGE_SOURCE = /(<img\b[^>]*?\ssrc=")([^"]*)(")/gi
const COMPLETE = /^(?:https?:\/\/|file:\/\/|data:)/i

function resolvePath(folder: string, source: string): string {
  const segments: string[] = []
  for (const segment of (source.startsWith('/') ? source : `${folder}/${source}`).split('/')) {
    if (segment === '..') segments.pop()
    else if (segment && segment !== '.') segments.push(segment)
  }
  return `/${segments.join('/')}`
}

/** In an address these would end the path, or the attribute that holds it. */
const encodeFolder = (folder: string) => folder.replace(/[%#?"<>&]/g, encodeURIComponent)

/** Points relative images at the files of a folder, or of the folder that is chosen for each. */
export function rewriteImageSources(html: string, folder: string | ((source: string) => string)): string {
  return html.replace(IMAGE_SOURCE, (image, start: string, source: string, end: string) => {
    if (COMPLETE.test(source)) return image
    const base = typeof folder === 'string' ? folder : folder(source)
    return `${start}file://${resolvePath(encodeFolder(base), source)}${end}`
  })
}

function pathOfSource(source: string): string {
  const text = source.replaceAll('&amp;', '&')
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** Images that Yorv stores are named from the vault's root, those of other programs from the note's own folder. */
export async function findImageFolders(
  fs: Pick<FsDriver, 'exists'>,
  html: string,
  noteFolder: string,
  vaultPath: string | null,
): Promise<(source: string) => string> {
  const inVault = new Set<string>()
  if (vaultPath && isBelow(noteFolder, vaultPath)) {
    const sources = new Set([...html.matchAll(IMAGE_SOURCE)].map((match) => match[2]!))
    await Promise.all(
      [...sources].map(async (source) => {
        if (COMPLETE.test(source) || source.startsWith('/')) return
        const path = resolvePath(vaultPath, pathOfSource(source))
        if (isAtOrBelow(path, vaultPath) && (await fs.exists(path).catch(() => false))) inVault.add(source)
      }),
    )
  }
  return (source) => (inVault.has(source) ? vaultPath! : noteFolder)
}
