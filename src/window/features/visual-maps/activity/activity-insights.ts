import { CalendarDays, Flame, PencilLine, TrendingDown, TrendingUp } from 'lucide-react'
import type { IconShape } from '#core/ui/index.ts'
import type { ActivityFigures } from './activity-figures.ts'

const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']

export interface Insight {
  kicker: string
  headline: string
  detail: string
  icon: IconShape
  /** Only a trend has a colour. */
  trend?: 'up' | 'down'
}

export const shortWeekday = (weekday: number) => WEEKDAYS[weekday]!.slice(0, 3)
export const counted = (count: number, word: string) => `${count.toLocaleString()} ${word}${count === 1 ? '' : 's'}`

/** What stands out in somebody's rhythm; nothing for a vault at rest. */
export function activityInsights(figures: ActivityFigures): Insight[] {
  const { last30, change, activeDays, bestWeekday, bestWeekdayFactor: factor, longestStreak } = figures
  const insights: Insight[] = []
  if (last30 > 0 || change !== 0) {
    const touches = `${last30.toLocaleString()} ${last30 === 1 ? 'touch' : 'touches'}`
    insights.push({
      kicker: 'Past 30 days',
      headline: change === 0 ? touches : `${change > 0 ? '+' : ''}${change}% vs prior 30`,
      detail: `${touches} recorded`,
      icon: change < 0 ? TrendingDown : TrendingUp,
      trend: change < 0 ? 'down' : 'up',
    })
  }
  if (activeDays > 0 && factor >= 1.05)
    insights.push({
      kicker: 'Strongest cadence',
      headline: `${WEEKDAYS[bestWeekday]}s`,
      // 1.05 is slightly less than that in binary, and would become 1.0.
      detail: `${(Math.round(factor * 10 + 1e-9) / 10).toFixed(1)}× a typical day`,
      icon: CalendarDays,
    })
  if (longestStreak >= 3)
    insights.push({
      kicker: 'Longest streak',
      headline: `${longestStreak} days`,
      detail: longestStreak === figures.currentStreak ? 'happening right now' : 'in the past year',
      icon: Flame,
    })
  if (figures.touchedRecently > 0)
    insights.push({
      kicker: 'This week',
      headline: `${counted(figures.touchedRecently, 'note')} touched`,
      detail:
        figures.newRecently > 0 ? `${figures.newRecently.toLocaleString()} new in the past 30 days` : 'Recent activity',
      icon: PencilLine,
    })
  return insights
}
