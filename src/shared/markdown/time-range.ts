/** Minutes of the day; the end is null for a single time. */
export interface TaskTime {
  start: number
  end: number | null
}

const LAST_MINUTE = 1439
export const END_OF_DAY = 1440

const RANGE = /^(\d{1,2})[:.](\d{2})\s*[-–—]+\s*(\d{1,2})[:.](\d{2})(?:\s+|$)/
const SINGLE = /^(\d{1,2}):(\d{2})(?:\s+|$)/

/** Minutes of the day, or null for a time that does not exist. */
export function parseMinutesOfDay(hours: string, minutes: string, latest = LAST_MINUTE): number | null {
  const total = Number(hours) * 60 + Number(minutes)
  return Number(minutes) <= 59 && total <= latest ? total : null
}

/** Reads "09:30-10:15 " or "09:30 " off the start of a task's description. */
export function parseTimeRangePrefix(description: string): { time: TaskTime | null; rest: string } {
  const text = description.trimStart()
  const range = RANGE.exec(text)
  if (range) {
    const start = parseMinutesOfDay(range[1]!, range[2]!)
    const end = parseMinutesOfDay(range[3]!, range[4]!, END_OF_DAY)
    if (start !== null && end !== null && end > start) {
      return { time: { start, end }, rest: text.slice(range[0].length) }
    }
  }
  const single = SINGLE.exec(text)
  const start = single && parseMinutesOfDay(single[1]!, single[2]!)
  if (single && start !== null) return { time: { start, end: null }, rest: text.slice(single[0].length) }
  return { time: null, rest: description }
}

/** Such as 09:05; the end of the day is 24:00. */
export function formatBlockTime(minutes: number): string {
  const total = Math.min(END_OF_DAY, Math.max(0, Math.round(minutes)))
  const two = (value: number) => String(value).padStart(2, '0')
  return `${two(Math.floor(total / 60))}:${two(total % 60)}`
}

/** Puts another time in front of a task's description, or none. */
export function withTaskTime(description: string, time: TaskTime | null): string {
  const { rest } = parseTimeRangePrefix(description)
  if (!time) return rest
  const label = formatBlockTime(time.start) + (time.end === null ? '' : ` - ${formatBlockTime(time.end)}`)
  return rest ? `${label} ${rest}` : label
}

export type Meridiem = 'am' | 'pm'

/** What people mean by "at 3": the hour that lies in the working day. */
export function guessMeridiem(hour: number): Meridiem | null {
  if (hour === 0 || hour > 12) return null
  return hour < 8 || hour === 12 ? 'pm' : 'am'
}
