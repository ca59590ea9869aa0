/** Finds out the kind of a file by its name, in any letter case. */

import { isBelow, pathDirName } from './path-text.ts'

/** A locked file bears its plain name with this suffix. */
export const LOCKED_FILE_SUFFIX = '.yorv-lock'
const PROTECTION_MANIFEST_SUFFIX = '.yorv-keys'
/** A folder that holds this file is protected. */
export const PROTECTED_FOLDER_MANIFEST_NAME = 'folder.yorv-keys'
/** Stands in for the text of a locked file; screens compare against it. */
export const LOCKED_FILE_MESSAGE = 'This file is locked.'

/** Compound suffixes stand before the shorter ones they end with. */
const NOTE_FILE_SUFFIXES = [
  '.excalidraw.md.yorv-lock',
  '.excalidraw.md',
  '.markdown.yorv-lock',
  '.excalidraw.yorv-lock',
  '.brain.yorv-lock',
  '.md.yorv-lock',
  '.yorv-lock',
  '.excalidraw',
  '.brain',
  '.md',
  '.markdown',
] as const

export const VAULT_MEDIA_SUFFIXES = ['.png', '.jpg', '.jpeg', '.gif', '.svg', '.webp', '.bmp', '.pdf'] as const

/**
 * Compares without regard to letter case. This runs several times for every file of a vault, and creating each path in
 * lower case would take longer than listing them.
 */
function endsWith(path: string, suffix: string): boolean {
  const from = path.length - suffix.length
  for (let at = suffix.length - 1; at >= 0; at--) {
    const code = path.charCodeAt(from + at)
    if ((code >= 65 && code <= 90 ? code + 32 : code) !== suffix.charCodeAt(at)) return false
  }
  return true
}

/** Copies by earlier versions are called "Trip.md (kept copy …)" or "Sketch.excalidraw (kept copy …).md". */
const MARK_IN_SUFFIX = /(\.(?:md|markdown|brain|excalidraw)) \((?:kept copy|sync conflict) [^()]+\)(?=$|\.md$)/i

function withoutMarkInSuffix(path: string): string {
  const end = path.length
  return path[end - 1] === ')' || path[end - 4] === ')' ? path.replace(MARK_IN_SUFFIX, '$1') : path
}

function endsWithAny(path: string, suffixes: readonly string[]): boolean {
  const name = withoutMarkInSuffix(path)
  return suffixes.some((suffix) => endsWith(name, suffix))
}

export function isDrawingPath(path: string): boolean {
  return endsWithAny(path, ['.excalidraw', '.excalidraw.md'])
}

export function isMarkdownNotePath(path: string): boolean {
  return endsWithAny(path, ['.md', '.markdown']) && !isDrawingPath(path)
}

export function isBoardPath(path: string): boolean {
  return endsWithAny(path, ['.brain'])
}

export function isNoteLikePath(path: string): boolean {
  return endsWithAny(path, ['.md', '.markdown', '.excalidraw', '.brain'])
}

export function isLockedFilePath(path: string): boolean {
  return endsWithAny(path, [LOCKED_FILE_SUFFIX])
}

export function isProtectionManifestPath(path: string): boolean {
  return endsWithAny(path, [PROTECTION_MANIFEST_SUFFIX])
}

export function stripLockedSuffix(path: string): string {
  return isLockedFilePath(path) ? path.slice(0, -LOCKED_FILE_SUFFIX.length) : path
}

/** Returns the path that the file has when it is protected or, for a locked file, when it no longer is. */
export const otherFormPath = (path: string): string =>
  isLockedFilePath(path) ? stripLockedSuffix(path) : path + LOCKED_FILE_SUFFIX

/**
 * Returns the locked files for which the keys at `keysPath` are the next ones above. Expects all paths in the same
 * spelling.
 */
export function filesLockedBelow(keysPath: string, files: ReadonlyMap<string, unknown>): string[] {
  const folder = pathDirName(keysPath)
  const isNext = (above: string): boolean =>
    above === folder || (!files.has(`${above}/${PROTECTED_FOLDER_MANIFEST_NAME}`) && isNext(pathDirName(above)))
  return [...files.keys()].filter(
    (path) => isLockedFilePath(path) && isBelow(path, folder) && isNext(pathDirName(path)),
  )
}

/** Files that the vault scan lists and the watcher reports. */
export function isVaultContentFile(path: string): boolean {
  return isNoteLikePath(path) || isLockedFilePath(path) || endsWithAny(path, VAULT_MEDIA_SUFFIXES)
}

/** The suffix that a rename keeps, in the path's own letter case; empty for other files. */
export function noteFileSuffix(path: string): string {
  const name = withoutMarkInSuffix(path)
  const suffix = NOTE_FILE_SUFFIXES.find((known) => endsWith(name, known))
  return suffix ? path.slice(name.length - suffix.length) : ''
}

/**
 * Splits a file's name where a copy's name gets its addition: before all endings that tell what the file is, such as
 * ".md.yorv-lock".
 */
export function splitFileName(name: string): [stem: string, ending: string] {
  const plain = stripLockedSuffix(name)
  const suffix = noteFileSuffix(plain)
  const end = suffix && suffix.length < plain.length ? plain.length - suffix.length : plain.lastIndexOf('.')
  return end > 0 ? [name.slice(0, end), name.slice(end)] : [plain, name.slice(plain.length)]
}

/** Why nothing may get a name that takes it out of the vault. */
export const HIDDEN_NAME = 'This name would hide it. Choose another one.'

export type AttachmentKind = 'image' | 'document' | 'text' | 'archive' | 'audio' | 'video' | 'file'

const KIND_EXTENSIONS: [AttachmentKind, string][] = [
  ['image', 'png jpg jpeg gif svg webp bmp ico'],
  ['document', 'pdf doc docx xls xlsx ppt pptx odt ods odp'],
  ['text', 'txt md markdown json csv xml yaml yml'],
  ['archive', 'zip rar 7z tar gz'],
  ['audio', 'mp3 wav ogg flac m4a aac'],
  ['video', 'mp4 mov avi mkv webm'],
]
const KINDS = new Map(
  KIND_EXTENSIONS.flatMap(([kind, extensions]) =>
    extensions.split(' ').map((extension): [string, AttachmentKind] => [`.${extension}`, kind]),
  ),
)

const MIME_TYPES = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.svg', 'image/svg+xml'],
  ['.webp', 'image/webp'],
  ['.bmp', 'image/bmp'],
  ['.pdf', 'application/pdf'],
  ['.mp3', 'audio/mpeg'],
  ['.wav', 'audio/wav'],
  ['.ogg', 'audio/ogg'],
  ['.flac', 'audio/flac'],
  ['.m4a', 'audio/mp4'],
  ['.aac', 'audio/aac'],
  // Voice recordings are the usual files of this kind.
  ['.webm', 'audio/webm'],
  ['.mp4', 'video/mp4'],
  ['.mov', 'video/quicktime'],
  ['.avi', 'video/x-msvideo'],
  ['.mkv', 'video/x-matroska'],
  ['.txt', 'text/plain'],
  ['.md', 'text/markdown'],
  ['.json', 'application/json'],
  ['.csv', 'text/csv'],
  ['.xml', 'text/xml'],
])

const extensionOf = (name: string) => (name.includes('.') ? name.slice(name.lastIndexOf('.')).toLowerCase() : '')

export function getFileType(name: string): AttachmentKind {
  return KINDS.get(extensionOf(name)) ?? 'file'
}

/** The window can show these itself. */
export const isImagePath = (path: string): boolean => getFileType(path) === 'image'
export const isPdfPath = (path: string): boolean => endsWithAny(path, ['.pdf'])

export function getMimeType(name: string): string {
  return MIME_TYPES.get(extensionOf(name)) ?? 'application/octet-stream'
}
