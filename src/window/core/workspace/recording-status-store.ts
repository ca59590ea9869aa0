import { create } from 'zustand'
import type { AudioRecording } from '#shared/channels/attachments.ts'

export interface TranscriptionStatusEntry {
  status: AudioRecording['transcript_status']
  /** While it is pending, what has to be set up first. */
  error: string | null
  notePath: string | null
}

export interface RecordingStatusState {
  /** In the order in which the recordings became known. */
  statusByRecordingId: ReadonlyMap<string, TranscriptionStatusEntry>
  /** Grows whenever something new was learnt from a recording. */
  insightsVersion: number
  setStatus(id: string, status: TranscriptionStatusEntry['status'], error: string | null, notePath: string | null): void
  /** What the window has seen itself is newer than the rows. */
  hydrateFromRecords(rows: readonly AudioRecording[]): void
  bumpInsights(): void
}

/** How far the transcriptions of voice notes are. */
export const recordingStatusStore = create<RecordingStatusState>((set) => ({
  statusByRecordingId: new Map(),
  insightsVersion: 0,
  setStatus: (id, status, error, notePath) =>
    set((state) => ({ statusByRecordingId: new Map(state.statusByRecordingId).set(id, { status, error, notePath }) })),
  hydrateFromRecords: (rows) =>
    set((state) => {
      const known = new Map(state.statusByRecordingId)
      for (const { id, transcript_status: status, transcript_error: error, note_path: notePath } of rows)
        if (!known.has(id)) known.set(id, { status, error: error ?? null, notePath })
      return { statusByRecordingId: known }
    }),
  bumpInsights: () => set((state) => ({ insightsVersion: state.insightsVersion + 1 })),
}))

/** Waiting for the user, not for its turn. */
export const isTranscriptionSetupError = (error: string | null): boolean =>
  error !== null && (error.includes('API key is not set') || error.includes('signed-in account session'))
