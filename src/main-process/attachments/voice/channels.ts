import { readFile } from 'node:fs/promises'
import { handleChecked, nonEmptyText } from '../../channels/index.ts'
import { getTransactionScope } from '../../database/index.ts'
import type { Context } from '../../start/context.ts'
import type { FileApi } from '../../vault/files/index.ts'
import { answering } from '../answering.ts'
import {
  transcriptClaimSchema,
  transcriptDraftSchema,
  transcriptStatusSchema,
  voiceRecordingSchema,
  voiceTranscriptApplySchema,
} from './input-schemas.ts'
import { createVoiceNotes } from './voice-notes.ts'

interface Given extends Pick<Context, 'channels' | 'index' | 'indexing' | 'getVaultPath' | 'assertInsideVault'> {
  files: FileApi
  attachmentsDir(): string
}

export function registerVoiceHandlers(given: Given): void {
  const { channels, index, getVaultPath, assertInsideVault } = given
  const { step } = getTransactionScope(index.getDb())
  const notes = createVoiceNotes({ ...given, indexNoteContent: given.indexing.indexNoteContent })

  handleChecked(channels, 'voice-recording-save', { schema: voiceRecordingSchema }, (_page, input) => {
    return answering('[Voice] Error saving recording', () => notes.save(input))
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

  handleChecked(
    channels,
    'voice-list-recordings-for-note',
    { ...nonEmptyText('notePath'), refusal: [] },
    async (_page, notePath) => {
      try {
        if (getVaultPath()) await notes.adopt(notePath)
        return index.getAudioRecordingsForNote(notePath)
      } catch (error) {
        console.error('[Voice] Error listing recordings for note:', error)
        return []
      }
    },
  )

  handleChecked(
    channels,
    'voice-claim-transcription',
    { schema: transcriptClaimSchema, reason: null },
    async (_page, input) => {
      const claimed = await step(() => index.claimTranscription(input.id, input.provider))
      return claimed ? { success: true } : { success: false, error: 'Transcription is no longer pending.' }
    },
  )

  handleChecked(
    channels,
    'voice-save-transcript-draft',
    { schema: transcriptDraftSchema, reason: null },
    async (_page, input) => {
      const { id, transcript, provider } = input
      const saved = await step(() => index.saveTranscriptDraft(id, transcript, provider))
      return saved ? { success: true } : { success: false, error: 'Transcription is not running.' }
    },
  )

  handleChecked(channels, 'voice-update-transcript-status', { schema: transcriptStatusSchema }, (_page, input) => {
    const { id, status, provider, error } = input
    return answering('[Voice] Error updating transcript status', () =>
      step(() => {
        if (!index.getAudioRecording(id)) return { success: false, error: 'Recording not found.' }
        index.updateTranscriptStatus(id, status, provider, error)
        return { success: true }
      }),
    )
  })

  handleChecked(channels, 'voice-read-audio-bytes', nonEmptyText('audioFilePath'), (_page, path) => {
    return answering('[Voice] Error reading audio bytes', async () => {
      assertInsideVault(path)
      return { success: true, bytes: new Uint8Array(await readFile(path)) }
    })
  })

  handleChecked(channels, 'voice-apply-transcript', { schema: voiceTranscriptApplySchema }, (_page, input) => {
    const { recordingId, transcript, provider } = input
    return answering('[Voice] Error applying transcript', () =>
      notes.applyTranscript(recordingId, transcript, provider),
    )
  })

  // Insights are made by an AI service, and none is connected yet.
  handleChecked(channels, 'voice-generate-insights', nonEmptyText('recordingId'), () => ({
    success: true,
    skipped: 'disabled',
  }))
  handleChecked(channels, 'voice-get-insights', { ...nonEmptyText('notePath'), refusal: null }, () => null)
}
