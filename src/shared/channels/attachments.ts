import { request } from './define.ts'

/** Attachments, images and voice recordings. */
export const attachmentsChannels = {
  saveImage: request<(...args: any[]) => unknown>()('save-image'),
  chooseImage: request<(...args: any[]) => unknown>()('choose-image'),
  chooseImageForNote: request<(...args: any[]) => unknown>()('choose-image-for-note'),
  addAttachment: request<(...args: any[]) => unknown>()('add-attachment'),
  addAttachmentFromBuffer: request<(...args: any[]) => unknown>()('add-attachment-from-buffer'),
  openAttachment: request<(...args: any[]) => unknown>()('open-attachment'),
  readAttachmentBytes: request<(...args: any[]) => unknown>()('read-attachment-bytes'),
  chooseAttachment: request<(...args: any[]) => unknown>()('choose-attachment'),
  voiceRecordingSave: request<(...args: any[]) => unknown>()('voice-recording-save'),
  voiceListPendingTranscriptions: request<(...args: any[]) => unknown>()('voice-list-pending-transcriptions'),
  voiceListRecordingsForNote: request<(...args: any[]) => unknown>()('voice-list-recordings-for-note'),
  voiceClaimTranscription: request<(...args: any[]) => unknown>()('voice-claim-transcription'),
  voiceSaveTranscriptDraft: request<(...args: any[]) => unknown>()('voice-save-transcript-draft'),
  voiceUpdateTranscriptStatus: request<(...args: any[]) => unknown>()('voice-update-transcript-status'),
  voiceReadAudioBytes: request<(...args: any[]) => unknown>()('voice-read-audio-bytes'),
  voiceApplyTranscript: request<(...args: any[]) => unknown>()('voice-apply-transcript'),
  voiceGenerateInsights: request<(...args: any[]) => unknown>()('voice-generate-insights'),
  voiceGetInsights: request<(...args: any[]) => unknown>()('voice-get-insights'),
}
