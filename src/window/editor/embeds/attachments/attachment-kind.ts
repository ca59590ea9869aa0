import { isImagePath, isPdfPath } from '#shared/paths/index.ts'

export type EmbedKind = 'image' | 'audio' | 'video' | 'pdf' | 'other'

/** Recordings of the voice end in "webm", as do those of the screen, whose player shows their picture. */
const audio = new Set(['webm', 'm4a', 'mp3', 'ogg', 'oga', 'wav', 'aac', 'flac'])
const video = new Set(['mp4', 'mov', 'm4v', 'mkv', 'avi'])

/** Without the dot; empty for names without one. */
export const getFileExtension = (path: string): string =>
  path.includes('.') ? path.slice(path.lastIndexOf('.') + 1).toLowerCase() : ''

export function embedKindOf(path: string): EmbedKind {
  if (isImagePath(path)) return 'image'
  if (audio.has(getFileExtension(path))) return 'audio'
  if (video.has(getFileExtension(path))) return 'video'
  return isPdfPath(path) ? 'pdf' : 'other'
}
