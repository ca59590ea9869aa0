import { formatBlockTime, parseMinutesOfDay } from '#shared/markdown/index.ts'
import { once } from '../lib/once.ts'
import { useSetting } from '../settings/use-setting.ts'

export type PlannerTimeFormat = '12h' | '24h'

/** How the user's locale writes hours. */
const systemTimeFormat = once((): PlannerTimeFormat => {
  try {
    return new Intl.DateTimeFormat(undefined, { hour: 'numeric' }).resolvedOptions().hour12 ? '12h' : '24h'
  } catch {
    return '24h'
  }
})

export const resolveTimeFormat = (setting: PlannerTimeFormat | 'auto' | undefined): PlannerTimeFormat =>
  setting === '12h' || setting === '24h' ? setting : systemTimeFormat()

export const usePlannerTimeFormat = (): PlannerTimeFormat => resolveTimeFormat(useSetting('planner.timeFormat')[0])

/** Such as "13:30" or "1:30pm". */
export function formatPlannerTime(minutes: number, format: PlannerTimeFormat): string {
  const text = formatBlockTime(minutes)
  if (format === '24h') return text
  const hour = Number(text.slice(0, 2))
  const rest = text.endsWith(':00') ? '' : text.slice(2)
  return `${hour % 12 || 12}${rest}${hour % 24 < 12 ? 'am' : 'pm'}`
}

export const formatPlannerRange = (start: number, end: number, format: PlannerTimeFormat): string =>
  `${formatPlannerTime(start, format)} - ${formatPlannerTime(end, format)}`

const twelveHours = once(() => new Intl.DateTimeFormat(undefined, { hour: 'numeric', hour12: true }))

/** For the lines of the grid. */
export const hourLabel = (hour: number, format: PlannerTimeFormat): string =>
  format === '24h' ? formatBlockTime(hour * 60) : twelveHours().format(new Date(2000, 0, 1, hour))

/** What a time field holds; null when it is empty. */
export function parseHHMM(text: string): number | null {
  const [, hours, minutes] = /^(\d{2}):(\d{2})$/.exec(text) ?? []
  return hours && minutes ? parseMinutesOfDay(hours, minutes, 24 * 60) : null
}
