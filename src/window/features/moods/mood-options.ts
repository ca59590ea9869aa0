import type { CSSProperties } from 'react'
import { MOOD_LABELS } from '#core/daily-notes/index.ts'

/** From the lowest to the highest. */
export const MOOD_PICKER_OPTIONS = [
  { value: 1, emoji: '😫', label: 'Rough' },
  { value: 2, emoji: '😕', label: 'Low' },
  { value: 3, emoji: '😐', label: 'Okay' },
  { value: 4, emoji: '🙂', label: 'Good' },
  { value: 5, emoji: '😄', label: 'Great' },
] as const

export type MoodLevel = (typeof MOOD_PICKER_OPTIONS)[number]['value']

/** Words for a mood, stored as they stand here. */
export const MOOD_PICKER_FEELINGS: Readonly<Record<MoodLevel, readonly string[]>> = {
  5: ['grateful', 'excited', 'proud', 'peaceful', 'energized', 'loved', 'accomplished'],
  4: ['content', 'hopeful', 'relaxed', 'social', 'productive', 'creative'],
  3: ['tired', 'bored', 'distracted', 'meh', 'busy', 'neutral'],
  2: ['stressed', 'anxious', 'frustrated', 'lonely', 'overwhelmed', 'drained'],
  1: ['sad', 'angry', 'hopeless', 'scared', 'hurt', 'exhausted'],
}

/** The colour of a mood, and of its words. */
const MOOD_PICKER_HUES: Readonly<Record<MoodLevel, string>> = {
  5: 'var(--success)',
  4: 'var(--info)',
  3: 'var(--text-3)',
  2: 'var(--warning)',
  1: 'var(--danger)',
}

const optionOf = (mood: number) => MOOD_PICKER_OPTIONS.find(({ value }) => value === mood)

/** Returns the mood's name for the front matter of notes. */
export const moodLabelOf = (mood: number): string => MOOD_LABELS[mood] ?? 'unknown'

/** Returns the mood's name for the screen. */
export const moodTitleOf = (mood: number): string => optionOf(mood)?.label ?? 'Unknown'

/** A note written by hand may hold any number. */
export const isMoodLevel = (mood: number | undefined): mood is MoodLevel => optionOf(mood ?? 0) !== undefined

export const moodEmojiOf = (mood: number): string => optionOf(mood)?.emoji ?? ''

/** For the style of whatever shows a mood. */
export const moodHueOf = (mood: number | undefined): CSSProperties => {
  const option = optionOf(mood ?? 0)
  return option ? ({ '--hue': MOOD_PICKER_HUES[option.value] } as CSSProperties) : {}
}
