import type { VoicePort } from '#core/platform/index.ts'
import type { AudioRecording, TranscriptStatus, VoiceRecordingSaveRequest } from '#shared/channels/attachments.ts'
import type { IpcResult } from '#shared/result.ts'

const LOST_CLAIM = 'Transcription is no longer pending.'

function check(answer: IpcResult<object>, fallback: string): void {
  if (!answer.success) throw new Error(answer.error || fallback)
}

/** What the main process does with recordings. Failures are thrown, but for the one of a save. */
export const voiceRecordingService = {
  saveRecording: (port: VoicePort, request: VoiceRecordingSaveRequest) => port.saveRecording(request),
  listPendingTranscriptions: (port: VoicePort, limit: number): Promise<AudioRecording[]> =>
    port.listPendingTranscriptions(limit),
  listRecordingsForNote: (port: VoicePort, notePath: string): Promise<AudioRecording[]> =>
    port.listRecordingsForNote(notePath),

  /** False when somebody else has the recording, or it needs no transcript any more. */
  async claimTranscription(port: VoicePort, id: string, provider: string): Promise<boolean> {
    const answer = await port.claimTranscription({ id, provider })
    if (!answer.success && answer.error && answer.error !== LOST_CLAIM) throw new Error(answer.error)
    return answer.success
  },
  async saveTranscriptDraft(port: VoicePort, id: string, transcript: string, provider: string): Promise<void> {
    check(await port.saveTranscriptDraft({ id, transcript, provider }), 'Could not save transcript draft.')
  },
  async updateTranscriptStatus(
    port: VoicePort,
    id: string,
    status: TranscriptStatus,
    provider: string | null,
    error: string | null,
  ): Promise<void> {
    const answer = await port.updateTranscriptStatus({ id, status, provider, error })
    check(answer, 'Could not update transcription status.')
  },
  async readAudioBytes(port: VoicePort, audioFilePath: string): Promise<Uint8Array | null> {
    const answer = await port.readAudioBytes(audioFilePath)
    return (answer.success && answer.bytes) || null
  },
  async applyTranscript(port: VoicePort, recordingId: string, transcript: string, provider: string): Promise<void> {
    const answer = await port.applyTranscript({ recordingId, transcript, provider })
    check(answer, 'Could not apply transcript to note.')
  },
}
