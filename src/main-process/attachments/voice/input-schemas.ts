import { z } from 'zod'
import { bytesSchema, nonEmptyStringSchema } from '../../channels/index.ts'
import { canBeVault } from '../../runtime/index.ts'

const text = z.string()
const finite = z.number()

/** Names files, too. */
const recordingIdSchema = z.uuid()
const vaultPathSchema = z.string().refine(canBeVault)
export const keptRecordingSchema = z.object({ recordingId: recordingIdSchema })
export const voiceRecordingSchema = z.object({
  recordingId: recordingIdSchema.optional(),
  vaultPath: vaultPathSchema,
  audioBytes: bytesSchema,
  mimeType: nonEmptyStringSchema,
  durationMs: finite,
  recordedAt: finite,
  deviceId: text.optional(),
  destinationFolder: text.optional(),
})
export const voiceRecordingPieceSchema = voiceRecordingSchema.required({ recordingId: true })
export const cloudTranscriptionSchema = z.object({
  recordingId: nonEmptyStringSchema,
  provider: z.enum(['openai', 'gemini', 'managed']),
  language: text,
  timeoutMs: finite.positive(),
})
export const transcriptStatusSchema = z.object({
  id: nonEmptyStringSchema,
  status: z.enum(['pending', 'running', 'complete', 'failed', 'skipped']),
  provider: text.nullable(),
  error: text.nullable(),
})
export const transcriptClaimSchema = z.object({ id: nonEmptyStringSchema, provider: nonEmptyStringSchema })
export const transcriptDraftSchema = z.object({
  id: nonEmptyStringSchema,
  transcript: text,
  provider: nonEmptyStringSchema,
})
export const voiceTranscriptApplySchema = z.object({
  recordingId: nonEmptyStringSchema,
  transcript: text,
  provider: nonEmptyStringSchema,
})
