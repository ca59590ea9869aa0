import { readFrontMatterTexts } from '../markdown/index.ts'

export interface VoiceNoteMeta {
  /** Leads from the vault to the recording. */
  audioPath: string
  durationMs: number
  /** Milliseconds; 0 when unknown. */
  recordedAt: number
}

/** What a voice note says about its recording; null for other notes. */
export function readVoiceNoteMeta(text: string): VoiceNoteMeta | null {
  const { type, audio, duration_ms, recorded_at } = readFrontMatterTexts(text)
  if (type !== 'voice' || typeof audio !== 'string' || !audio) return null
  const duration = Number(duration_ms)
  return {
    audioPath: audio,
    durationMs: Number.isFinite(duration) && duration > 0 ? Math.round(duration) : 0,
    recordedAt: Date.parse(String(recorded_at)) || 0,
  }
}
