import { create } from 'zustand'
import type { AudioRecording } from '#shared/channels/attachments.ts'
import { pathAfterMove } from '#shared/paths/index.ts'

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
  /** What the window has seen itself is newer than the rows, but for the note's place. */
  hydrateFromRecords(rows: readonly AudioRecording[]): void
  /** A note or folder was renamed, moved or protected. */
  followMove(oldPath: string, newPath: string): void
  /** Another vault has recordings of its own. */
  forgetAll(): void
  bumpInsights(): void
}

/** How far the transcriptions of voice notes are. */
export const recordingStatusStore = create<RecordingStatusState>((set) => ({
  statusByRecordingId: new Map(),
  insightsVersion: 0,
  setStatus: (id, status, error, notePath) =>
    set(({ statusByRecordingId: known }) => {
      // Work that began before the note was moved reports its old place.
      const entry = { status, error, notePath: known.get(id)?.notePath || notePath }
      return { statusByRecordingId: new Map(known).set(id, entry) }
    }),
  hydrateFromRecords: (rows) =>
    set((state) => {
      const known = new Map(state.statusByRecordingId)
      for (const { id, transcript_status: status, transcript_error: error, note_path: notePath } of rows)
        known.set(id, { status, error: error ?? null, ...known.get(id), notePath })
      return { statusByRecordingId: known }
    }),
  followMove: (oldPath, newPath) =>
    set((state) => {
      const known = [...state.statusByRecordingId]
      const move = (path: string | null) => path && pathAfterMove(path, oldPath, newPath)
      if (known.every(([, { notePath }]) => move(notePath) === notePath)) return state
      return {
        statusByRecordingId: new Map(known.map(([id, entry]) => [id, { ...entry, notePath: move(entry.notePath) }])),
      }
    }),
  forgetAll: () => set({ statusByRecordingId: new Map() }),
  bumpInsights: () => set((state) => ({ insightsVersion: state.insightsVersion + 1 })),
}))

const SETUP_ERRORS = ['API key is not set', 'signed-in account session', 'download a model']

/** The user has to set something up before it can go on. */
export const isTranscriptionSetupError = (error: string | null): boolean =>
  SETUP_ERRORS.some((part) => error?.includes(part))
