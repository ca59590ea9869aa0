import { createHash } from 'node:crypto'
import { readFileSync, realpathSync, statSync } from 'node:fs'
import { basename, dirname, isAbsolute, resolve } from 'node:path'
import { TRANSCRIPT_MARKER, type VoiceNoteMeta } from '#shared/notes/index.ts'
import { forwardSlashPath, getMimeType } from '#shared/paths/index.ts'
import type { IndexDatabase } from '../database/index.ts'
import { isPathInside } from '../vault/is-path-inside.ts'

/** Returns the real path of the recording, which must be in the vault: otherwise a note could open any file. */
function findAudio(audio: string, notePath: string, vault: string | null): string | null {
  const root = vault && realpathSync(vault)
  const candidates = []
  if (isAbsolute(audio)) candidates.push(audio)
  else {
    // The front matter gives the path from the vault's folder, while the note may be in any folder below.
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

/**
 * Restores the rows of a voice note's recording and attachment from its front matter, after the note came from another
 * device.
 */
export function rebuildVoiceSidecar(index: Given, vault: string | null, notePath: string, meta: VoiceNoteMeta): void {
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
    // Without this, every voice note would be transcribed again after the index was lost.
    if (readFileSync(notePath, 'utf8').includes(TRANSCRIPT_MARKER))
      index.updateTranscriptStatus(id, 'complete', 'recovered')
  }
  if (!index.getAttachmentsForNote(notePath).some(({ file_path }) => file_path === audio)) {
    index.addAttachment(notePath, basename(audio), audio, 'audio', size)
  }
}
