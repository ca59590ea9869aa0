import { readFile } from 'node:fs/promises'
import {
  logIpcValidationRejection,
  nonEmptyStringSchema,
  transcriptClaimSchema,
  transcriptDraftSchema,
  transcriptStatusSchema,
  voiceRecordingSchema,
  voiceTranscriptApplySchema,
} from '../../channels/index.ts'
import { getTransactionScope } from '../../database/index.ts'
import type { Context } from '../../start/context.ts'
import type { FileApi } from '../../vault/files/index.ts'
import { answering } from '../answering.ts'
import { createVoiceNotes } from './voice-notes.ts'

const INVALID = { success: false, error: 'invalid input' } as const

interface Given extends Pick<Context, 'channels' | 'index' | 'indexing' | 'getVaultPath' | 'assertInsideVault'> {
  files: FileApi
  attachmentsDir(): string
}

export function registerVoiceHandlers(given: Given): void {
  const { channels, index, getVaultPath, assertInsideVault } = given
  const { step } = getTransactionScope(index.getDb())
  const notes = createVoiceNotes({ ...given, indexNoteContent: given.indexing.indexNoteContent })
  const isText = (value: unknown): value is string => nonEmptyStringSchema.safeParse(value).success

  function reject<Answer>(
    channel: string,
    reason: Parameters<typeof logIpcValidationRejection>[1],
    answer: Answer,
  ): Answer {
    logIpcValidationRejection(channel, reason)
    return answer
  }

  channels.handle('voice-recording-save', (_page, request) => {
    const input = voiceRecordingSchema.safeParse(request)
    if (!input.success) return reject('voice-recording-save', input.error, INVALID)
    return answering('[Voice] Error saving recording', () => notes.save(input.data))
  })

  channels.handle('voice-list-pending-transcriptions', async (_page, limit) => {
    try {
      await notes.recover()
      return await step(() => index.listPendingTranscriptions(Number.isFinite(limit) ? limit : 5))
    } catch (error) {
      console.error('[Voice] Error listing pending transcriptions:', error)
      return []
    }
  })

  channels.handle('voice-list-recordings-for-note', async (_page, notePath) => {
    if (!isText(notePath)) return reject('voice-list-recordings-for-note', 'notePath must be non-empty string', [])
    try {
      if (getVaultPath()) await notes.adopt(notePath)
      return index.getAudioRecordingsForNote(notePath)
    } catch (error) {
      console.error('[Voice] Error listing recordings for note:', error)
      return []
    }
  })

  channels.handle('voice-claim-transcription', async (_page, claim) => {
    const input = transcriptClaimSchema.safeParse(claim)
    if (!input.success) return INVALID
    const claimed = await step(() => index.claimTranscription(input.data.id, input.data.provider))
    return claimed ? { success: true } : { success: false, error: 'Transcription is no longer pending.' }
  })

  channels.handle('voice-save-transcript-draft', async (_page, draft) => {
    const input = transcriptDraftSchema.safeParse(draft)
    if (!input.success) return INVALID
    const { id, transcript, provider } = input.data
    const saved = await step(() => index.saveTranscriptDraft(id, transcript, provider))
    return saved ? { success: true } : { success: false, error: 'Transcription is not running.' }
  })

  channels.handle('voice-update-transcript-status', (_page, change) => {
    const input = transcriptStatusSchema.safeParse(change)
    if (!input.success) return reject('voice-update-transcript-status', input.error, INVALID)
    const { id, status, provider, error } = input.data
    return answering('[Voice] Error updating transcript status', () =>
      step(() => {
        if (!index.getAudioRecording(id)) return { success: false, error: 'Recording not found.' }
        index.updateTranscriptStatus(id, status, provider, error)
        return { success: true }
      }),
    )
  })

  channels.handle('voice-read-audio-bytes', (_page, path) => {
    if (!isText(path)) return reject('voice-read-audio-bytes', 'audioFilePath must be non-empty string', INVALID)
    return answering('[Voice] Error reading audio bytes', async () => {
      assertInsideVault(path)
      return { success: true, bytes: new Uint8Array(await readFile(path)) }
    })
  })

  channels.handle('voice-apply-transcript', (_page, request) => {
    const input = voiceTranscriptApplySchema.safeParse(request)
    if (!input.success) return reject('voice-apply-transcript', input.error, INVALID)
    const { recordingId, transcript, provider } = input.data
    return answering('[Voice] Error applying transcript', () =>
      notes.applyTranscript(recordingId, transcript, provider),
    )
  })

  // Insights are made by an AI service, and none is connected yet.
  channels.handle('voice-generate-insights', (_page, recordingId) =>
    isText(recordingId)
      ? { success: true, skipped: 'disabled' }
      : reject('voice-generate-insights', 'recordingId must be non-empty string', INVALID),
  )
  channels.handle('voice-get-insights', (_page, notePath) =>
    isText(notePath) ? null : reject('voice-get-insights', 'notePath must be non-empty string', null),
  )
}
