import { z } from 'zod'
import { bytesSchema } from '../channels/index.ts'

const text = z.string()

/** Also the order in which downloaded models are listed. */
export const WHISPER_MODEL_TIERS = ['tiny', 'base', 'small', 'medium'] as const
const whisperTier = z.enum(WHISPER_MODEL_TIERS)
export const whisperTranscribeSchema = z.object({
  wavBytes: bytesSchema,
  language: text.max(8).optional(),
  tier: whisperTier.optional(),
})
export const whisperTierSchema = z.object({ tier: whisperTier })
