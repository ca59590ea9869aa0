import { noteRecords } from '#core/note-files/index.ts'
import { isInsideProtectedFolder } from '#core/note-files/note-paths.ts'
import { notesController, openLater } from '#core/notes/index.ts'
import { getVoicePort } from '#core/platform/index.ts'
import { getRuntimeAdapters } from '#core/runtime/index.ts'
import { settingsService } from '#core/settings/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { appStore, recordingStatusStore, uiController } from '#core/workspace/index.ts'
import type { SavedVoiceNote } from '#shared/channels/attachments.ts'
import { isBelow, pathBaseName } from '#shared/paths/index.ts'
import type { IpcResult } from '#shared/result.ts'
import { createTranscriptionRunner, type TranscriptionRunner } from './transcription-runner.ts'
import { isTranscriptionProviderReady, readVoiceTranscriptionSettings } from './transcription-settings.ts'
import { voiceRecordingService } from './voice-recording-service.ts'

export interface VoiceRecordingCapture {
  /** A UUID. */
  recordingId: string
  /** The vault that was open when the recording began. */
  vaultPath: string
  bytes: Uint8Array
  mimeType: string
  /** The length of the recording without its pauses. */
  durationMs: number
  recordedAt: number
}

export type RecorderPlatform = 'desktop' | 'mobile'

type VoiceRecordingCompletion = IpcResult<SavedVoiceNote> & {
  /** Whether the recording is too short to keep, so that trying again can't help. */
  isTooShort?: boolean
}

const SHORTEST_MS = 250

const destinationFolder = (): string => settingsService.get('voice.destinationFolder') || 'Voice Notes'

const requestOf = ({ bytes, ...recording }: VoiceRecordingCapture, platform: RecorderPlatform) => ({
  ...recording,
  audioBytes: bytes,
  deviceId: platform,
  destinationFolder: destinationFolder(),
})

const addVoiceNote = (path: string): void =>
  notesController.addNote({ ...noteRecords.fromPath(path), quick_capture: true, lifecycle_override: 'inbox' })
const openVoiceNote = (path: string): void => notesController.open(path, 'write', true, 'voice')

/** Creates voice notes from recordings, and starts their transcription. */
function createVoiceController() {
  const { setStatus } = recordingStatusStore.getState()
  let runner: TranscriptionRunner | undefined

  async function generateInsights(recordingId: string): Promise<void> {
    const startedAt = Date.now()
    try {
      const { success, insights, skipped, actionItemCount = 0 } = await getVoicePort().generateInsights(recordingId)
      if (!success || !insights || skipped) return
      recordingStatusStore.getState().bumpInsights()
      trackEvent('voice_insights_generated', {
        provider: insights.provider || 'unknown',
        action_items: actionItemCount,
        topics: insights.topics.length,
        latency_ms: Date.now() - startedAt,
      })
    } catch (error) {
      console.error('[voice] insights generation failed', error)
    }
  }

  const getRunner = () =>
    (runner ??= createTranscriptionRunner({
      adapter: getVoicePort(),
      readSettings: readVoiceTranscriptionSettings,
      onStatusChange(id, status, error, notePath) {
        const { vaultPath } = appStore.getState()
        // This may belong to a vault that was open before.
        if (!vaultPath || !notePath || isBelow(notePath, vaultPath)) setStatus(id, status, error, notePath)
      },
      onTranscriptApplied: (id) => void generateInsights(id),
    }))

  function nudge(): void {
    if (settingsService.get('voice.providerNudgeShown')) return
    settingsService.setSetting('voice.providerNudgeShown', true)
    uiController.showToast('Add an AI key to get transcripts of your voice notes', 'warning', {
      label: 'Open Settings',
      onPress: () => uiController.requestSettings('ai'),
    })
    trackEvent('voice_provider_nudge_shown')
  }

  return {
    /** Saves a recording as a note, opens the note, and starts the transcription in the background. */
    async completeRecording(
      recording: VoiceRecordingCapture,
      platform: RecorderPlatform,
    ): Promise<VoiceRecordingCompletion> {
      const { recordingId, vaultPath, bytes, mimeType, durationMs } = recording
      if (!bytes.length || durationMs < SHORTEST_MS)
        return {
          success: false,
          isTooShort: true,
          error: 'Recording was too short to save. Hold for a moment and try again.',
        }
      const open = openLater(openVoiceNote)
      const saved = await voiceRecordingService.saveRecording(getVoicePort(), requestOf(recording, platform))
      if (!saved.success) return saved
      const details = { duration_ms: durationMs, size_bytes: bytes.length, mime_type: mimeType, platform }
      trackEvent('voice_recording_completed', details)

      const { notePath } = saved
      if (vaultPath !== appStore.getState().vaultPath) {
        uiController.showToast(`Voice note saved in “${pathBaseName(vaultPath)}”, where it was recorded`, 'success')
        return saved
      }
      addVoiceNote(notePath)
      open(notePath)
      const settings = readVoiceTranscriptionSettings()
      const isSkipped = settings.provider === 'none'
      const status = isSkipped ? 'skipped' : 'pending'
      setStatus(recordingId, status, null, notePath)
      try {
        const provider = isSkipped ? null : settings.provider
        await voiceRecordingService.updateTranscriptStatus(getVoicePort(), recordingId, status, provider, null)
      } catch (error) {
        // The next status check corrects this.
        console.warn('[voice] the first status of a recording was not stored', error)
      }
      if (isSkipped) return saved
      if (isTranscriptionProviderReady(settings))
        uiController.showToast('Voice note saved. Transcribing in the background.', 'success')
      else nudge()
      void getRunner().runTranscriptionForRecording(recordingId, settings)
      return saved
    },

    /** The main process saves the recording as soon as its vault can be written. Returns false if it can't keep it. */
    async keepRecording(recording: VoiceRecordingCapture, platform: RecorderPlatform): Promise<boolean> {
      try {
        return (await getVoicePort().keepRecording(requestOf(recording, platform))).success
      } catch (error) {
        console.error('[voice] could not keep a recording', error)
        return false
      }
    },

    async retryTranscription(recordingId: string): Promise<void> {
      const settings = readVoiceTranscriptionSettings()
      trackEvent('voice_transcription_retried', { provider: settings.provider })
      const isSkipped = settings.provider === 'none'
      const status = isSkipped ? 'skipped' : 'pending'
      await voiceRecordingService.updateTranscriptStatus(getVoicePort(), recordingId, status, null, null)
      if (!isSkipped) return getRunner().runTranscriptionForRecording(recordingId, settings)
      const notePath = recordingStatusStore.getState().statusByRecordingId.get(recordingId)?.note?.path ?? null
      setStatus(recordingId, status, null, notePath)
    },

    /** Returns the folder for voice notes if it is protected, since the note is saved at the top of the vault then. */
    async findProtectedDestination(): Promise<string | null> {
      const { vaultPath } = appStore.getState()
      const folder = destinationFolder()
      if (!vaultPath) return null
      const isProtected = await isInsideProtectedFolder(getRuntimeAdapters().fs, vaultPath, `${vaultPath}/${folder}`)
      return isProtected ? folder : null
    },

    listRecordingsForNote: (notePath: string) => voiceRecordingService.listRecordingsForNote(getVoicePort(), notePath),

    recordingStarted: (platform: RecorderPlatform) => trackEvent('voice_recording_started', { platform }),
    recordingCancelled: (duration_ms: number, platform: RecorderPlatform) =>
      trackEvent('voice_recording_cancelled', { duration_ms, platform }),
    recordingPaused: (duration_ms: number, platform: RecorderPlatform) =>
      trackEvent('voice_recording_paused', { duration_ms, platform }),
    recordingResumed: (duration_ms: number, platform: RecorderPlatform) =>
      trackEvent('voice_recording_resumed', { duration_ms, platform }),

    startTranscriptionWorker: () => getRunner().startTranscriptionWorker(),
    stopTranscriptionWorker: () => getRunner().stopTranscriptionWorker(),
  }
}

export const voiceController = createVoiceController()
