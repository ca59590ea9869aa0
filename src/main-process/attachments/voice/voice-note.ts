import { writeFrontMatterValue } from '#shared/markdown/index.ts'
import { TRANSCRIPT_MARKER } from '#shared/notes/index.ts'
import { localDateKey } from '#shared/paths/index.ts'

/** What a voice note says and how its files are named. */

const DEFAULT_VOICE_FOLDER = 'Voice Notes'

const AUDIO_EXTENSIONS: [type: string, extension: string][] = [
  ['audio/webm', '.webm'],
  ['audio/mp4', '.m4a'],
  ['audio/aac', '.m4a'],
  ['audio/mpeg', '.mp3'],
  ['audio/ogg', '.ogg'],
  ['audio/wav', '.wav'],
  ['audio/x-wav', '.wav'],
]

function audioExtensionForMime(mimeType: string): string {
  const type = mimeType.toLowerCase()
  return AUDIO_EXTENSIONS.find(([start]) => type.startsWith(start))?.[1] ?? '.bin'
}

export function audioMimeForPath(path: string): string {
  const extension = /\.(m4a|mp4|mp3|ogg|wav)$/i.exec(path)?.[1]?.toLowerCase()
  if (extension === 'm4a' || extension === 'mp4') return 'audio/mp4'
  return { mp3: 'audio/mpeg', ogg: 'audio/ogg', wav: 'audio/wav' }[extension ?? ''] ?? 'audio/webm'
}

/** Minutes and seconds, such as "1:05". */
export function formatDurationLabel(durationMs: number): string {
  const seconds = Math.max(0, Math.round(durationMs / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

/** The folder for voice notes, relative to the vault. */
export function normalizeVoiceFolder(folder: string | undefined): string {
  const parts = (folder || DEFAULT_VOICE_FOLDER).replaceAll('\\', '/').split('/').filter(Boolean)
  if (parts.length === 0 || parts.some((part) => part === '.' || part === '..' || part.includes('\0'))) {
    throw new Error('Voice destination folder is invalid.')
  }
  return parts.join('/')
}

export interface VoiceNoteNames {
  /** Without suffix. */
  note: string
  title: string
  audio: string
}

export function nameVoiceNote(recordedAt: number, mimeType: string, shortId: string): VoiceNoteNames {
  const start = new Date(recordedAt)
  const [hours, minutes, seconds] = [start.getHours(), start.getMinutes(), start.getSeconds()].map((part) =>
    String(part).padStart(2, '0'),
  )
  const day = localDateKey(start)
  const time = `${hours}${minutes}${seconds}`
  return {
    note: `${day} ${time} voice`,
    title: `${day} ${hours}:${minutes} voice`,
    audio: `${day}T${time}-${shortId}${audioExtensionForMime(mimeType)}`,
  }
}

/** `audio` leads from the vault to the recording. */
export function writeVoiceNote(note: { title: string; audio: string; recordedAt: number; durationMs: number }): string {
  return `---
type: voice
recorded_at: ${new Date(note.recordedAt).toISOString()}
duration_ms: ${note.durationMs}
duration: ${formatDurationLabel(note.durationMs)}
audio: ${writeFrontMatterValue(note.audio)}
---
# ${note.title}

![[${note.audio}]]
`
}

/** Puts a recording's transcript between its markers, in place of an earlier one. */
export function replaceVoiceTranscript(text: string, recordingId: string, transcript: string): string {
  const [start, end] = [`${TRANSCRIPT_MARKER}${recordingId}:start -->`, `${TRANSCRIPT_MARKER}${recordingId}:end -->`]
  const section = [start, transcript.trim(), end].filter(Boolean).join('\n')
  const from = text.indexOf(start)
  const to = from < 0 ? -1 : text.indexOf(end, from)
  if (to >= 0) return text.slice(0, from) + section + text.slice(to + end.length)
  // If the section's end mark is missing, its length is unknown, so only the start mark is removed.
  const rest = from < 0 ? text : text.slice(0, from) + text.slice(from + start.length).replace(/^\n/, '')
  const gap = rest.endsWith('\n\n') ? '' : rest.endsWith('\n') ? '\n' : '\n\n'
  return `${rest}${gap}${section}\n`
}

/** Whether anything was said or written. `body` is the note without its front matter. */
export function hasSpokenWords(body: string): boolean {
  const isText = (line: string) =>
    line !== '' && !line.startsWith('#') && !line.startsWith(TRANSCRIPT_MARKER) && !/^!\[\[[^\]]*\]\]$/.test(line)
  return body.split('\n').some((line) => isText(line.trim()))
}

/** The transcript of a recording in which nothing is said is empty. */
export const hasTranscript = (text: string, body: string): boolean =>
  text.includes(TRANSCRIPT_MARKER) || hasSpokenWords(body)
