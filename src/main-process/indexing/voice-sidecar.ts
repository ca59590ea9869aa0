import { createHash } from 'node:crypto'
import { realpathSync, statSync } from 'node:fs'
import { basename, dirname, isAbsolute, resolve } from 'node:path'
import type { VoiceNoteMeta } from '#shared/notes/index.ts'
import { forwardSlashPath, getMimeType } from '#shared/paths/index.ts'
import type { IndexDatabase } from '../database/index.ts'
import { isPathInside } from '../vault/is-path-inside.ts'

/** What every section with a transcript begins with. */
export const TRANSCRIPT_MARKER = '<!-- yorv:voice-transcript:'

/** The recording's real place, which must lie in the vault: a note that names any other file must not open it. */
function findAudio(audio: string, notePath: string, vault: string | null): string | null {
  const root = vault && realpathSync(vault)
  const candidates = []
  if (isAbsolute(audio)) candidates.push(audio)
  else {
    // Recorders write the path as seen from the vault's folder, so the note may lie at any depth below.
    for (let folder = dirname(notePath), last = ''; folder !== last; last = folder, folder = dirname(folder)) {
      if (!isPathInside(folder, vault)) break
      candidates.push(resolve(folder, audio))
    }
  }
  for (const candidate of candidates) {
    if (!statSync(candidate, { throwIfNoEntry: false })?.isFile()) continue
    return isPathInside(candidate, vault) && isPathInside(realpathSync(candidate), root)
      ? forwardSlashPath(candidate)
      : null
  }
  return null
}

type Given = Pick<
  IndexDatabase,
  | 'getAudioRecordingsForNote'
  | 'insertAudioRecording'
  | 'updateTranscriptStatus'
  | 'getAttachmentsForNote'
  | 'addAttachment'
>

/** A voice note that came from another device brings its recording and attachment rows back from its front matter. */
export function rebuildVoiceSidecar(
  index: Given,
  vault: string | null,
  notePath: string,
  text: string,
  meta: VoiceNoteMeta,
): void {
  const audio = findAudio(meta.audioPath, notePath, vault)
  if (!audio) return
  const size = statSync(audio, { throwIfNoEntry: false })?.size ?? 0
  if (index.getAudioRecordingsForNote(notePath).length === 0) {
    const hash = createHash('sha256').update(`${notePath}\n${audio}`).digest('hex')
    const id = `voice-sync-${hash.slice(0, 24)}`
    index.insertAudioRecording({
      id,
      note_path: notePath,
      file_path: audio,
      duration_ms: meta.durationMs,
      size_bytes: size,
      mime_type: getMimeType(audio),
      recorded_at: meta.recordedAt || Date.now(),
      device_id: 'sync',
      transcript_status: 'pending',
    })
    // Or every voice note would be transcribed again after the loss of the index.
    if (text.includes(TRANSCRIPT_MARKER)) index.updateTranscriptStatus(id, 'complete', 'recovered')
  }
  if (!index.getAttachmentsForNote(notePath).some(({ file_path }) => file_path === audio)) {
    index.addAttachment(notePath, basename(audio), audio, 'audio', size)
  }
}
