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

/** The colour family of the words. */
export const MOOD_PICKER_HUES: Readonly<Record<MoodLevel, string>> = {
  5: 'emerald',
  4: 'sky',
  3: 'neutral',
  2: 'amber',
  1: 'rose',
}

/** As a note's front matter names a mood. */
export const moodLabelOf = (mood: number): string =>
  MOOD_PICKER_OPTIONS.find(({ value }) => value === mood)?.label.toLowerCase() ?? 'unknown'
