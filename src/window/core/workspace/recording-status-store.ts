import { create } from 'zustand'
import type { AudioRecording } from '#shared/channels/attachments.ts'
import { fileAt, type KnownFile } from '../note-files/known-files.ts'

export interface TranscriptionStatusEntry {
  status: AudioRecording['transcript_status']
  /** While the status is pending, this says what the user has to set up first. */
  error: string | null
  note: KnownFile | null
}

export interface RecordingStatusState {
  /** In the order in which the recordings were added. */
  statusByRecordingId: ReadonlyMap<string, TranscriptionStatusEntry>
  /** Increases with each new insight from a recording. */
  insightsVersion: number
  setStatus(id: string, status: TranscriptionStatusEntry['status'], error: string | null, notePath: string | null): void
  /** Adds the stored rows. What the window has seen itself is newer, except for the path of the note. */
  hydrateFromRecords(rows: readonly AudioRecording[]): void
  /** Called for another vault, which has its own recordings. */
  forgetAll(): void
  bumpInsights(): void
}

/** The progress of the transcriptions of voice notes. */
export const recordingStatusStore = create<RecordingStatusState>((set) => ({
  statusByRecordingId: new Map(),
  insightsVersion: 0,
  setStatus: (id, status, error, notePath) =>
    set(({ statusByRecordingId: known }) => {
      // A transcription that began before the note was moved reports the old path.
      const note = known.get(id)?.note ?? (notePath ? fileAt(notePath) : null)
      return { statusByRecordingId: new Map(known).set(id, { status, error, note }) }
    }),
  hydrateFromRecords: (rows) =>
    set((state) => {
      const known = new Map(state.statusByRecordingId)
      for (const { id, transcript_status: status, transcript_error: error, note_path: notePath } of rows)
        known.set(id, { status, error: error ?? null, ...known.get(id), note: fileAt(notePath) })
      return { statusByRecordingId: known }
    }),
  forgetAll: () => set({ statusByRecordingId: new Map() }),
  bumpInsights: () => set((state) => ({ insightsVersion: state.insightsVersion + 1 })),
}))

const SETUP_ERRORS = ['API key is not set', 'signed-in account session', 'download a model']

/** Whether the user has to set something up before the transcription can go on. */
export const isTranscriptionSetupError = (error: string | null): boolean =>
  SETUP_ERRORS.some((part) => error?.includes(part))
