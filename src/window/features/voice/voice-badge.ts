import { isTranscriptionSetupError, type TranscriptionStatusEntry } from '#core/workspace/recording-status-store.ts'

type VoiceBadgeState = 'running' | 'queued' | 'setup' | 'failed'

export interface BadgeGroup {
  state: VoiceBadgeState
  /** Never empty. */
  recordings: (TranscriptionStatusEntry & { id: string })[]
}

const ORDER: readonly VoiceBadgeState[] = ['running', 'queued', 'setup', 'failed']
const MOST_DISMISSALS = 200

function stateOf({ status, error }: TranscriptionStatusEntry): VoiceBadgeState | null {
  if (status === 'pending') return isTranscriptionSetupError(error) ? 'setup' : 'queued'
  return status === 'running' || status === 'failed' ? status : null
}

/** Returns the most important group of recordings. The others are shown after it. */
export function badgeGroupOf(statuses: ReadonlyMap<string, TranscriptionStatusEntry>): BadgeGroup | null {
  const all = Array.from(statuses, ([id, entry]) => ({ id, ...entry }))
  for (const state of ORDER) {
    const recordings = all.filter((recording) => stateOf(recording) === state)
    if (recordings.length) return { state, recordings }
  }
  return null
}

const TEXTS: Record<VoiceBadgeState, [one: string, many: (count: number) => string]> = {
  running: ['Transcribing voice note...', (count) => `Transcribing ${count} voice notes...`],
  queued: ['Voice transcription queued...', (count) => `${count} voice transcriptions queued...`],
  setup: ['Transcription setup needed', (count) => `${count} voice notes need transcription setup`],
  failed: ['Voice transcription failed', (count) => `${count} voice transcriptions failed`],
}

export function badgeText({ state, recordings: { length } }: BadgeGroup): string {
  const [one, many] = TEXTS[state]
  return length === 1 ? one : many(length)
}

export function badgeTip({ state, recordings }: BadgeGroup): string {
  const error = recordings.at(-1)!.error
  if (state === 'failed') return error || 'Voice transcription failed.'
  if (state === 'setup') return error || 'Choose a provider and finish transcription setup.'
  return 'Voice transcription is running in the background. You can keep using Yorv.'
}

/** A recording that changes its state is news again. */
export const keysOf = ({ state, recordings }: BadgeGroup): string[] => recordings.map(({ id }) => `${state}:${id}`)

export function parseDismissals(text: string | null): Set<string> {
  try {
    const keys: unknown = JSON.parse(text ?? '[]')
    return new Set(Array.isArray(keys) ? keys.filter((key) => typeof key === 'string') : [])
  } catch {
    return new Set()
  }
}

export const withDismissed = (dismissed: ReadonlySet<string>, keys: readonly string[]): Set<string> =>
  new Set([...dismissed, ...keys].slice(-MOST_DISMISSALS))
