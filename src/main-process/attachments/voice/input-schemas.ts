import { z } from 'zod'
import { bytesSchema, nonEmptyStringSchema } from '../../channels/index.ts'

const text = z.string()
const finite = z.number()

export const voiceRecordingSchema = z.object({
  audioBytes: bytesSchema,
  mimeType: nonEmptyStringSchema,
  durationMs: finite,
  recordedAt: finite,
  deviceId: text.optional(),
  destinationFolder: text.optional(),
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
