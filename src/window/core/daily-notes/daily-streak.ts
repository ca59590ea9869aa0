import { addDaysToDate, todayDateString } from '#shared/paths/index.ts'

export const dailyStreakCounter = {
  /** How many days in a row have an entry, up to today, or to yesterday while today has none. */
  currentStreak(dates: Pick<ReadonlySet<string>, 'has'>, today = todayDateString()): number {
    let day = dates.has(today) ? today : addDaysToDate(today, -1)
    let streak = 0
    for (; dates.has(day); day = addDaysToDate(day, -1)) streak++
    return streak
  },
}
