import type { AudioRecording, TranscriptStatus } from '#shared/channels/attachments.ts'
import { LOCKED_FILE_SUFFIX } from '#shared/paths/index.ts'
import type { Connection } from '../types.ts'

export type { TranscriptStatus }
export type AudioRecordingRow = AudioRecording

export type NewAudioRecording = Pick<
  AudioRecordingRow,
  'id' | 'note_path' | 'file_path' | 'duration_ms' | 'size_bytes' | 'mime_type' | 'recorded_at'
> &
  Partial<Pick<AudioRecordingRow, 'device_id' | 'transcript_status'>>

const LEASE_MS = 5 * 60_000

export function createAudioRecordingsRepository(connection: Connection) {
  const insert = connection.prepare<[AudioRecordingRow]>(`
    INSERT INTO audio_recordings
      (id, note_path, file_path, duration_ms, size_bytes, mime_type, recorded_at, device_id, transcript_status,
       transcript_provider, transcript_completed_at, transcript_error, transcript_attempt_count,
       transcript_started_at, transcript_updated_at, transcript_text)
    VALUES
      (@id, @note_path, @file_path, @duration_ms, @size_bytes, @mime_type, @recorded_at, @device_id,
       @transcript_status, @transcript_provider, @transcript_completed_at, @transcript_error,
       @transcript_attempt_count, @transcript_started_at, @transcript_updated_at, @transcript_text)`)
  const find = connection.prepare<[string], AudioRecordingRow>('SELECT * FROM audio_recordings WHERE id = ?')
  const ofNote = connection.prepare<[string], AudioRecordingRow>(
    'SELECT * FROM audio_recordings WHERE note_path = ? ORDER BY recorded_at',
  )
  const free = `
    UPDATE audio_recordings SET transcript_status = 'pending', transcript_started_at = NULL,
      transcript_updated_at = @now, transcript_error = 'Recovered after interrupted transcription.'
    WHERE transcript_status = 'running'`
  const freeOne = connection.prepare<{ now: number; id: string }>(`${free} AND id = @id`)
  const freeStale = connection.prepare<{ now: number; stale: number }>(
    `${free} AND (transcript_started_at IS NULL OR transcript_started_at <= @stale)`,
  )
  const pending = connection.prepare<[number], AudioRecordingRow>(
    "SELECT * FROM audio_recordings WHERE transcript_status = 'pending' ORDER BY recorded_at LIMIT ?",
  )
  const claim = connection.prepare<{ id: string; provider: string; now: number }>(`
    UPDATE audio_recordings SET transcript_status = 'running', transcript_provider = @provider,
      transcript_completed_at = NULL, transcript_error = NULL,
      transcript_attempt_count = transcript_attempt_count + 1,
      transcript_started_at = @now, transcript_updated_at = @now
    WHERE id = @id AND transcript_status = 'pending'`)
  const renew = connection.prepare<[number, string]>(
    "UPDATE audio_recordings SET transcript_started_at = ? WHERE id = ? AND transcript_status = 'running'",
  )
  // No words of a note that was encrypted meanwhile.
  const saveDraft = connection.prepare<[string, string, number, string]>(`
    UPDATE audio_recordings SET transcript_text = ?, transcript_provider = ?, transcript_updated_at = ?
    WHERE id = ? AND transcript_status = 'running' AND note_path NOT LIKE '%${LOCKED_FILE_SUFFIX}'`)
  const setStatus = connection.prepare<[Record<string, string | number | null>]>(`
    UPDATE audio_recordings SET
      transcript_status = @status,
      transcript_provider = iif(@status = 'pending', coalesce(@provider, transcript_provider), @provider),
      transcript_completed_at = iif(@status IN ('complete', 'failed', 'skipped'), @now, NULL),
      transcript_error = @error,
      transcript_started_at = iif(@status = 'running', @now, NULL),
      transcript_updated_at = @now,
      transcript_text = iif(@status IN ('complete', 'skipped'), NULL, transcript_text)
    WHERE id = @id`)
  const move = connection.prepare<[string, string]>('UPDATE audio_recordings SET note_path = ? WHERE note_path = ?')
  const remove = connection.prepare<[string]>('DELETE FROM audio_recordings WHERE id = ?')

  const openedAt = Date.now()

  return {
    insertAudioRecording(recording: NewAudioRecording): AudioRecordingRow {
      const row: AudioRecordingRow = {
        ...recording,
        device_id: recording.device_id ?? null,
        transcript_status: recording.transcript_status ?? 'pending',
        transcript_provider: null,
        transcript_completed_at: null,
        transcript_error: null,
        transcript_attempt_count: 0,
        transcript_started_at: null,
        transcript_updated_at: recording.recorded_at,
        transcript_text: null,
      }
      insert.run(row)
      return row
    },
    getAudioRecording: (id: string): AudioRecordingRow | undefined => find.get(id),
    getAudioRecordingsForNote: (notePath: string): AudioRecordingRow[] => ofNote.all(notePath),
    /** Takes up again what a crashed or closed process was transcribing. */
    listPendingTranscriptions(limit = 5): AudioRecordingRow[] {
      const now = Date.now()
      // What was claimed before the index was opened ended with its process.
      freeStale.run({ now, stale: Math.max(now - LEASE_MS, openedAt - 1) })
      return pending.all(limit)
    },
    /** True for one caller only. */
    claimTranscription: (id: string, provider: string): boolean =>
      claim.run({ id, provider, now: Date.now() }).changes > 0,
    /** For work that takes longer than a claim lasts. False when the claim is lost. */
    renewTranscription: (id: string): boolean => renew.run(Date.now(), id).changes > 0,
    /** Call this if the transcription ended with its process. */
    releaseTranscription: (id: string): void => void freeOne.run({ id, now: Date.now() }),
    saveTranscriptDraft: (id: string, text: string, provider: string): boolean =>
      saveDraft.run(text, provider, Date.now(), id).changes > 0,
    updateTranscriptStatus: (
      id: string,
      status: TranscriptStatus,
      provider: string | null = null,
      error: string | null = null,
    ): void => void setStatus.run({ id, status, provider, error, now: Date.now() }),
    updateAudioRecordingNotePath: (oldNotePath: string, newNotePath: string): void =>
      void move.run(newNotePath, oldNotePath),
    deleteAudioRecording: (id: string): boolean => remove.run(id).changes > 0,
  }
}
