import { dailyStreakCounter, type DailyNoteEntry } from '#core/daily-notes/index.ts'
import { addDaysToDate, parseLocalDate } from '#shared/paths/index.ts'
import { moodTitleOf } from './mood-options.ts'

export interface LoggedMood {
  date: string
  dateLabel: string
  mood: number
  moodLabel: string
  moodTags: readonly string[]
  path: string
}

/** In the order of the notes. */
export const loggedMoods = (entries: readonly DailyNoteEntry[]): LoggedMood[] =>
  entries.flatMap(({ date, dateLabel, mood, moodLabel, moodTags = [], path }) =>
    mood === undefined ? [] : [{ date, dateLabel, mood, moodLabel: moodLabel || moodTitleOf(mood), moodTags, path }],
  )

export interface MoodFigures {
  average: number
  streak: number
  /** The most frequent first, five at most. */
  topTags: readonly (readonly [tag: string, count: number])[]
}

export function moodFigures(moods: readonly LoggedMood[], today?: string): MoodFigures {
  const counts = new Map<string, number>()
  for (const tag of moods.flatMap(({ moodTags }) => moodTags)) counts.set(tag, (counts.get(tag) ?? 0) + 1)
  return {
    average: moods.reduce((sum, { mood }) => sum + mood, 0) / moods.length,
    streak: dailyStreakCounter.currentStreak(new Set(moods.map(({ date }) => date)), today),
    topTags: [...counts].sort(([, one], [, other]) => other - one).slice(0, 5),
  }
}

const daysInMonth = (year: number, month: number): number => new Date(year, month + 1, 0).getDate()
/** Sunday is 0. */
const firstWeekdayOfMonth = (year: number, month: number): number => new Date(year, month, 1).getDay()

/** Whole weeks from Sunday to Saturday for a month's first day, with the neighbouring months' days that belong to them. */
export function monthGrid(first: string): string[] {
  const month = parseLocalDate(first)
  const [year, index] = [month.getFullYear(), month.getMonth()]
  const before = firstWeekdayOfMonth(year, index)
  const cells = Math.ceil((before + daysInMonth(year, index)) / 7) * 7
  return Array.from({ length: cells }, (_, at) => addDaysToDate(first, at - before))
}
