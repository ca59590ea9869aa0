import { frontMatterOf } from '../markdown/index.ts'

export interface VoiceNoteMeta {
  /** Leads from the vault to the recording. */
  audioPath: string
  durationMs: number
  /** Milliseconds; 0 when unknown. */
  recordedAt: number
}

/** What a voice note says about its recording; null for other notes. */
export function readVoiceNoteMeta(text: string): VoiceNoteMeta | null {
  const fields = new Map(
    frontMatterOf(text)
      .split('\n')
      .filter((line) => line.indexOf(':') > 0)
      .map((line) => [line.slice(0, line.indexOf(':')).trim(), line.slice(line.indexOf(':') + 1).trim()]),
  )
  const audioPath = fields.get('audio')
  if (fields.get('type') !== 'voice' || !audioPath) return null
  const duration = Number(fields.get('duration_ms'))
  return {
    audioPath,
    durationMs: Number.isFinite(duration) && duration > 0 ? Math.round(duration) : 0,
    recordedAt: Date.parse(fields.get('recorded_at') ?? '') || 0,
  }
}
