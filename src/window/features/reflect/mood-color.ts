import type { CSSProperties } from 'react'
import { MOOD_COLORS } from '#core/daily-notes/index.ts'

/** For the style of whatever shows a mood. */
export const moodColor = (mood: number | undefined): CSSProperties =>
  ({ '--mood': MOOD_COLORS[mood ?? 0] ?? 'var(--accent)' }) as CSSProperties
