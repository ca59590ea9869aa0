const LIMITS = [
  [0, 59],
  [0, 23],
  [1, 31],
  [1, 12],
  [0, 6],
] as const
const MOST_STEPS = 366 * 24 * 60
const MONTH_DAYS = [31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31]

const isLeapYear = (year: number) => year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0)
const daysOfMonth = (year: number, month: number) => (month === 2 && isLeapYear(year) ? 29 : MONTH_DAYS[month - 1]!)

/** What a part such as "5", "1-5" or "8/2" stands for. A part that is no number stands for nothing. */
function partOfField(part: string, lowest: number): (value: number) => boolean {
  const slash = part.indexOf('/')
  if (slash !== -1) {
    const base = part.slice(0, slash)
    const start = base === '*' ? lowest : Number.parseInt(base, 10)
    const step = Number.parseInt(part.slice(slash + 1), 10)
    if (step <= 0) throw new Error(`Invalid cron expression: the step in "${part}" must be at least 1`)
    return (value) => value === start || (value > start && (value - start) % step === 0)
  }
  const [first = Number.NaN, last = first] = part.split('-').map((number) => Number.parseInt(number, 10))
  return (value) => value >= first && value <= last
}

function parseCronField(text: string, lowest: number, highest: number): Set<number> {
  const all = Array.from({ length: highest - lowest + 1 }, (_, at) => lowest + at)
  if (text === '*') return new Set(all)
  const parts = text.split(',').map((part) => partOfField(part, lowest))
  return new Set(all.filter((value) => parts.some((includes) => includes(value))))
}

/** Minute, hour, day of month, month and day of week, where 0 is Sunday. */
function parseCronExpression(expression: string): Set<number>[] {
  const fields = expression.match(/\S+/g) ?? []
  if (fields.length !== LIMITS.length) {
    throw new Error(`Invalid cron expression: expected 5 fields, got ${fields.length}`)
  }
  return fields.map((field, at) => {
    const [lowest, highest] = LIMITS[at]!
    return parseCronField(field, lowest, highest)
  })
}

/**
 * Returns the next local time after `from` at which all five fields match, and throws if there is none. It computes
 * with plain numbers, since a rare time takes hundreds of thousands of steps.
 */
export function getNextRun(expression: string, from = new Date()): Date {
  const [minutes, hours, days, months, weekdays] = parseCronExpression(expression)
  let year = from.getFullYear()
  let month = from.getMonth() + 1
  let day = from.getDate()
  let weekday = from.getDay()
  let hour = from.getHours()
  let minute = from.getMinutes()

  function nextDay() {
    hour = minute = 0
    weekday = (weekday + 1) % 7
    if (++day <= daysOfMonth(year, month)) return
    day = 1
    if (++month <= 12) return
    month = 1
    year++
  }
  function nextHour() {
    minute = 0
    if (++hour === 24) nextDay()
  }
  function nextMinute() {
    if (++minute === 60) nextHour()
  }

  nextMinute()
  for (let step = 0; step < MOST_STEPS; step++) {
    if (!minutes!.has(minute)) nextMinute()
    else if (!hours!.has(hour)) nextHour()
    else if (!days!.has(day) || !months!.has(month) || !weekdays!.has(weekday)) nextDay()
    else {
      const found = new Date(year, month - 1, day, hour, minute)
      // When the clocks change, an hour of the day is missing or comes twice.
      if (found.getHours() === hour && found.getMinutes() === minute && found > from) return found
      nextMinute()
    }
  }
  throw new Error(`No matching time found within one year for: ${expression}`)
}

/** The times after the start and not after the end, both in milliseconds. */
export function getMissedRuns(expression: string, start: number, end: number, most = 10): Date[] {
  const missed: Date[] = []
  let last = new Date(start)
  while (missed.length < most) {
    last = getNextRun(expression, last)
    if (+last > end) break
    missed.push(last)
  }
  return missed
}

export function validateCron(expression: string): { valid: boolean; error?: string } {
  try {
    getNextRun(expression)
    return { valid: true }
  } catch (error) {
    return { valid: false, error: String(error) }
  }
}
