import { addDaysToDate, localDateKey, parseLocalDate, WEEKDAY_NAMES, weekdayIndex } from '../paths/date-keys.ts'
import type { DbTaskPriority } from './note-tasks.ts'
import { TASK_DATE_VALUE } from './task-line.ts'

export interface TaskMetadata {
  cleanText: string
  priority: DbTaskPriority | null
  dueDate: string | null
  tags: string[]
  taskId: string | null
  createdAtInline: string | null
  completedAtInline: string | null
}

/** The next such weekday after today; an unknown name gives today. */
export function getNextDayOfWeekStr(name: string, now = new Date()): string {
  const today = localDateKey(now)
  const wanted = weekdayIndex(name)
  if (wanted === -1) return today
  return addDaysToDate(today, (wanted - now.getDay() + 7) % 7 || 7)
}

const PRIORITIES: [RegExp, DbTaskPriority][] = [
  [/(?<=^|\s)(?:!urgent|p0)\b/i, 'urgent'],
  [/(?<=^|\s)(?:!high|p1)\b/i, 'high'],
  [/(?<=^|\s)(?:!med|!medium|p2)\b/i, 'medium'],
  [/(?<=^|\s)(?:!low|p3)\b/i, 'low'],
]

// The same extent as in task lines, so that no tag leaves a piece of itself behind; "#12" stays a number.
const TAG = /(?<=^|\s)#(\p{L}[^\s!@#$%^&*(),.?":{}|<>]*)/gu

const RELATIVE_DAYS: Record<string, number> = { today: 0, tomorrow: 1, yesterday: -1 }

/** Reads text that somebody typed for a task: tokens such as "due:friday" and phrases such as "in 3 days". */
export function parseTaskMetadata(input: string, now = new Date()): TaskMetadata {
  const today = localDateKey(now)
  let text = input
  const cut = (match: RegExpExecArray) => {
    text = `${text.slice(0, match.index)} ${text.slice(match.index + match[0].length)}`
  }

  const taskId = /@task:([A-Za-z0-9]{8})/.exec(text)?.[1] ?? null
  text = text.replace(taskId ? /@task:[A-Za-z0-9]{8}/g : /@task(?!:)\b/g, '')

  let dueDate: string | null = null
  const writtenDue = new RegExp(`\\bdue:(${TASK_DATE_VALUE})`).exec(text)
  if (writtenDue) {
    dueDate = writtenDue[1]!
    text = text.replace(new RegExp(`\\bdue:${TASK_DATE_VALUE}`, 'g'), '')
  } else {
    const name = /\bdue:([a-z]+)/i.exec(text)?.[1]?.toLowerCase()
    if (name && Object.hasOwn(RELATIVE_DAYS, name)) dueDate = addDaysToDate(today, RELATIVE_DAYS[name]!)
    else if (name && weekdayIndex(name) !== -1) dueDate = getNextDayOfWeekStr(name, now)
    if (dueDate) text = text.replace(/\bdue:[a-z]+/gi, '')
  }

  const takeStamp = (key: 'created' | 'completed') => {
    const value = new RegExp(`\\b${key}:(${TASK_DATE_VALUE})`).exec(text)?.[1] ?? null
    if (value) text = text.replace(new RegExp(`\\b${key}:\\S+`, 'g'), '')
    return value
  }
  const createdAtInline = takeStamp('created')
  const completedAtInline = takeStamp('completed')

  let priority: DbTaskPriority | null = null
  for (const [pattern, value] of PRIORITIES) {
    const match = pattern.exec(text)
    if (!match) continue
    cut(match)
    priority = value
    break
  }

  const tags = Array.from(input.matchAll(TAG), (match) => match[1]!.toLowerCase())
  text = text.replace(TAG, '')

  for (const [name, days] of Object.entries(RELATIVE_DAYS)) {
    const match = new RegExp(`\\b${name}\\b`, 'i').exec(text)
    if (!match) continue
    cut(match)
    dueDate = addDaysToDate(today, days)
    break
  }
  for (const name of dueDate ? [] : WEEKDAY_NAMES) {
    const match = new RegExp(`\\b(?:next\\s+)?${name}\\b`, 'i').exec(text)
    if (!match) continue
    cut(match)
    dueDate = getNextDayOfWeekStr(name, now)
    break
  }
  const inDays = dueDate ? null : /\bin (\d{1,5}) days?\b/i.exec(text)
  if (inDays) {
    cut(inDays)
    dueDate = addDaysToDate(today, Number(inDays[1]))
  }

  return {
    cleanText: text.replace(/\s+/g, ' ').trim(),
    priority,
    dueDate,
    tags,
    taskId,
    createdAtInline,
    completedAtInline,
  }
}

/** An inline date or date-time as a UTC timestamp; a bare date takes the present time of day. */
export function normalizeCreatedAtInline(value: string | null | undefined, now = new Date()): string | null {
  if (!value) return null
  if (/T\d{2}:\d{2}/.test(value)) {
    const instant = new Date(value.replace(/([+-]\d{2})(\d{2})$/, '$1:$2'))
    return Number.isNaN(instant.getTime()) ? null : instant.toISOString()
  }
  if (!/^\d{4}-\d{2}-\d{2}$/.test(value)) return null
  const day = parseLocalDate(value)
  day.setHours(now.getHours(), now.getMinutes(), now.getSeconds(), now.getMilliseconds())
  return Number.isNaN(day.getTime()) ? null : day.toISOString()
}
