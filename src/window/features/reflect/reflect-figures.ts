import { MOOD_LABELS, type DailyNoteEntry } from '#core/daily-notes/index.ts'
import { addDaysToDate, todayDateString } from '#shared/paths/index.ts'

const EXCERPT_LENGTH = 180

export function reflectionExcerpt(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length > EXCERPT_LENGTH ? `${line.slice(0, EXCERPT_LENGTH).trimEnd()}…` : line
}

export interface WeekOfMoods {
  average: number
  /** Compared with the week before; 0 if that has no moods. */
  change: number
  count: number
  /** From 1 to 5. */
  level: number
  label: string
}

/** Returns the moods of the last seven days, or null if there are none. */
export function weekOfMoods(entries: readonly DailyNoteEntry[], today = todayDateString()): WeekOfMoods | null {
  const [from, before] = [addDaysToDate(today, -6), addDaysToDate(today, -13)]
  const moodsIn = (isInside: (date: string) => boolean) =>
    entries.flatMap(({ date, mood }) => (mood !== undefined && isInside(date) ? [mood] : []))
  const averageOf = (moods: readonly number[]) => moods.reduce((sum, mood) => sum + mood, 0) / moods.length
  const thisWeek = moodsIn((date) => date >= from && date <= today)
  const lastWeek = moodsIn((date) => date >= before && date < from)
  if (!thisWeek.length) return null
  const average = averageOf(thisWeek)
  const level = Math.min(5, Math.max(1, Math.round(average)))
  return {
    average,
    change: lastWeek.length ? average - averageOf(lastWeek) : 0,
    count: thisWeek.length,
    level,
    label: MOOD_LABELS[level]!,
  }
}
