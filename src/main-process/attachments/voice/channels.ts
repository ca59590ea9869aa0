import { join } from 'node:path'
import type { VoiceRecordingSaveRequest } from '#shared/channels/attachments.ts'
import { createGetAIConfig, forwardAITelemetry } from '../../ai/configuration/index.ts'
import { createCloudTranscription } from '../../ai/operations/index.ts'
import { createProtectedCheck } from '../../ai/protected-notes.ts'
import { handleChecked, nonEmptyText, type Page } from '../../channels/index.ts'
import { getTransactionScope } from '../../database/index.ts'
import { assertAnswers, type FileApi } from '../../vault/files/index.ts'
import { answering } from '../answering.ts'
import type { Context } from '../context.ts'
import {
  cloudTranscriptionSchema,
  keptRecordingSchema,
  transcriptClaimSchema,
  transcriptDraftSchema,
  transcriptStatusSchema,
  voiceRecordingPieceSchema,
  voiceRecordingSchema,
  voiceTranscriptApplySchema,
} from './input-schemas.ts'
import { createUnfinishedRecordings, type UnfinishedRecordings } from './unfinished-recordings.ts'
import { createVoiceInsights } from './voice-insights.ts'
import { createVoiceNotes } from './voice-notes.ts'

interface Given extends Context {
  files: FileApi
  attachmentsDir(vault?: string): string
}

/** Returns the recordings that are not in their vault yet. */
export function registerVoiceHandlers(given: Given): UnfinishedRecordings {
  const { channels, desktop, windows, translate, index, getVaultPath, assertInsideVault } = given
  const { step } = getTransactionScope(index.getDb())
  const notes = createVoiceNotes({ ...given, indexNoteContent: given.indexing.indexNoteContent })

  const unfinished = createUnfinishedRecordings(join(given.dataFolder, 'unsaved-recordings'))
  const isProtected = (path: string) => createProtectedCheck(getVaultPath() ?? '').isProtected(path)
  const getAIConfig = createGetAIConfig(given)
  const transcribeInCloud = createCloudTranscription(given)
  const generateInsights = createVoiceInsights({ ...given, getAIConfig, isProtected })

  async function saveRecording(recording: VoiceRecordingSaveRequest) {
    await assertAnswers(recording.vaultPath)
    const saved = await notes.save(recording)
    await unfinished.remove(saved.recordingId).catch((error) => {
      console.warn('[Voice] Could not remove the pieces of a saved recording:', error)
    })
    return saved
  }

  handleChecked(channels, 'voice-recording-save', { schema: voiceRecordingSchema }, (_page, input) => {
    return answering('[Voice] Error saving recording', () => saveRecording(input))
  })

  handleChecked(channels, 'voice-recording-keep-piece', { schema: voiceRecordingPieceSchema }, (page, input) => {
    return answering('[Voice] Error keeping a piece of a recording', async () => {
      await unfinished.keepPiece(page, input)
      return { success: true }
    })
  })

  handleChecked(channels, 'voice-recording-keep', { schema: voiceRecordingPieceSchema }, (_page, input) => {
    return answering('[Voice] Error keeping a recording', async () => {
      await unfinished.keep(input)
      return { success: true }
    })
  })

  handleChecked(channels, 'voice-recording-discard-pieces', { schema: keptRecordingSchema }, (_page, input) => {
    return answering('[Voice] Error discarding a recording', async () => {
      await unfinished.remove(input.recordingId)
      return { success: true }
    })
  })

  channels.handle('voice-recording-announce-pause', async () => {
    const success = await desktop.notify({
      title: translate('notifications.recordingPaused'),
      body: translate('notifications.recordingPausedText'),
      click: () => windows.showMainWindow('notification'),
    })
    return { success }
  })

  async function finishInterrupted(): Promise<void> {
    const vault = getVaultPath()
    if (!vault) return
    await notes.recover()
    for (const recording of await unfinished.listAbandoned(vault)) {
      try {
        // During the recovery no user can choose another folder, so the default one is used.
        await saveRecording(recording).catch(() => saveRecording({ ...recording, destinationFolder: undefined }))
      } catch (error) {
        console.error('[Voice] Could not save an interrupted recording:', error)
      }
    }
  }

  const claimedBy = new Map<string, Page>()
  /** A page that was reloaded or lost doesn't finish what it was transcribing. */
  function releaseLostClaims(): void {
    for (const [id, page] of claimedBy) {
      if (page.alive) continue
      claimedBy.delete(id)
      index.releaseTranscription(id)
    }
  }

  channels.handle('voice-list-pending-transcriptions', async (_page, limit) => {
    try {
      await finishInterrupted()
      return await step(() => {
        releaseLostClaims()
        return index.listPendingTranscriptions(Number.isFinite(limit) ? limit : 5)
      })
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
    async (page, { id, provider }) => {
      const claimed = await step(() => index.claimTranscription(id, provider))
      if (!claimed) return { success: false, error: 'Transcription is no longer pending.' }
      claimedBy.set(id, page)
      return { success: true }
    },
  )

  handleChecked(channels, 'voice-renew-transcription', nonEmptyText('id'), async (_page, id) => {
    const renewed = await step(() => index.renewTranscription(id))
    return renewed ? { success: true } : { success: false, error: 'Transcription is not running.' }
  })

  handleChecked(channels, 'voice-transcribe-in-cloud', { schema: cloudTranscriptionSchema }, (_page, job) => {
    return answering('[Voice] Error transcribing a recording', async () => {
      const recording = index.getAudioRecording(job.recordingId)
      if (!recording) return { success: false, error: 'Recording not found' }
      if (isProtected(recording.note_path))
        return { success: false, error: 'Protected notes are never sent to an AI service.' }
      assertInsideVault(recording.file_path)
      const bytes = await given.files.readFileBytes(recording.file_path).catch((error) => {
        throw new Error('Could not read audio file from disk.', { cause: error })
      })
      return { success: true, text: await transcribeInCloud({ ...job, bytes, mimeType: recording.mime_type }) }
    })
  })

  handleChecked(
    channels,
    'voice-save-transcript-draft',
    { schema: transcriptDraftSchema, reason: null },
    async (_page, input) => {
      const { id, transcript, provider } = input
      const recording = index.getAudioRecording(id)
      // The transcript of a protected note is written only into the note.
      if (recording && isProtected(recording.note_path)) return { success: true }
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
      return { success: true, bytes: new Uint8Array(await given.files.readFileBytes(path)) }
    })
  })

  handleChecked(channels, 'voice-apply-transcript', { schema: voiceTranscriptApplySchema }, (_page, input) => {
    const { recordingId, transcript, provider } = input
    return answering('[Voice] Error applying transcript', () =>
      notes.applyTranscript(recordingId, transcript, provider),
    )
  })

  handleChecked(channels, 'voice-generate-insights', nonEmptyText('recordingId'), (page, recordingId) =>
    answering('[VoiceInsights] failed', () => generateInsights(recordingId, forwardAITelemetry(page))),
  )
  handleChecked(channels, 'voice-get-insights', { ...nonEmptyText('notePath'), refusal: null }, (_page, notePath) =>
    index.getLatestVoiceInsightsForNote(notePath),
  )
  return unfinished
}
