import { dateFormat } from '../language/index.ts'
import { addDaysToDate, parseLocalDate, WEEKDAY_NAMES } from '#shared/paths/index.ts'

const dayOfMonth = dateFormat({ month: 'long', day: 'numeric' })

/** Weekdays count from 0 for Sunday, months from 1. */
export type RecurrenceRule =
  | { kind: 'daily' }
  | { kind: 'weekdays' }
  | { kind: 'weekly'; days: number[] }
  | { kind: 'monthly'; nth: number | 'last'; day: number }
  | { kind: 'yearly'; month: number; day: number }

interface RecurrenceSuggestion {
  /** The text of the rule. */
  value: string
  label: string
}

const WEEKDAY_ABBREVIATIONS: readonly string[] = WEEKDAY_NAMES.map((name) => name.slice(0, 3))
const ORDINALS = ['first', 'second', 'third', 'fourth', 'fifth']

const weekdayOf = (abbreviation: string) => WEEKDAY_ABBREVIATIONS.indexOf(abbreviation)
const two = (value: number) => String(value).padStart(2, '0')

/** Reads such as "weekly:mon,wed", "monthly:lastfri" and "yearly:03-14"; null when it is no rule. */
export function parseRecurrenceRule(text: string | null | undefined): RecurrenceRule | null {
  const [kind, value = ''] = (text ?? '').toLowerCase().split(/:(.*)/s, 2)
  if (kind === 'daily' || kind === 'weekdays') return text!.includes(':') ? null : { kind }
  if (kind === 'weekly' && /^[a-z,]+$/.test(value)) {
    const named = new Set(value.split(',').map(weekdayOf))
    const days = WEEKDAY_ABBREVIATIONS.flatMap((_, day) => (named.has(day) ? [day] : []))
    return days.length ? { kind, days } : null
  }
  const monthly = kind === 'monthly' ? /^([1-5]|last)([a-z]{3})$/.exec(value) : null
  if (monthly) {
    const day = weekdayOf(monthly[2]!)
    return day < 0 ? null : { kind: 'monthly', nth: monthly[1] === 'last' ? 'last' : Number(monthly[1]), day }
  }
  const yearly = kind === 'yearly' ? /^(\d\d)-(\d\d)$/.exec(value) : null
  const [month, day] = [Number(yearly?.[1]), Number(yearly?.[2])]
  return month >= 1 && month <= 12 && day >= 1 && day <= 31 ? { kind: 'yearly', month, day } : null
}

export function formatRecurrenceRule(rule: RecurrenceRule): string {
  switch (rule.kind) {
    case 'weekly':
      return `weekly:${rule.days.map((day) => WEEKDAY_ABBREVIATIONS[day]).join(',')}`
    case 'monthly':
      return `monthly:${rule.nth}${WEEKDAY_ABBREVIATIONS[rule.day]}`
    case 'yearly':
      return `yearly:${two(rule.month)}-${two(rule.day)}`
    case 'daily':
    case 'weekdays':
      return rule.kind
  }
}

const weekOfMonth = (date: Date) => Math.ceil(date.getDate() / 7)
const isLastOfItsKind = (date: string) => addDaysToDate(date, 7).slice(0, 7) !== date.slice(0, 7)

export function matchesRecurrenceRule(rule: RecurrenceRule, date: string): boolean {
  const day = parseLocalDate(date)
  switch (rule.kind) {
    case 'daily':
      return true
    case 'weekdays':
      return day.getDay() % 6 !== 0
    case 'weekly':
      return rule.days.includes(day.getDay())
    case 'monthly':
      if (day.getDay() !== rule.day) return false
      return rule.nth === 'last' ? isLastOfItsKind(date) : weekOfMonth(day) === rule.nth
    case 'yearly':
      return day.getMonth() + 1 === rule.month && day.getDate() === rule.day
  }
}

export const weekdayName = (day: number) => WEEKDAY_NAMES[day]![0]!.toUpperCase() + WEEKDAY_NAMES[day]!.slice(1)

export function describeRecurrenceRule(rule: RecurrenceRule): string {
  switch (rule.kind) {
    case 'daily':
      return 'Daily'
    case 'weekdays':
      return 'Every weekday (Monday to Friday)'
    case 'weekly': {
      const names = rule.days.map(weekdayName)
      return `Weekly on ${names.length === 1 ? names[0] : names.map((name) => name.slice(0, 3)).join(', ')}`
    }
    case 'monthly':
      return `Monthly on the ${rule.nth === 'last' ? 'last' : ORDINALS[rule.nth - 1]} ${weekdayName(rule.day)}`
    case 'yearly': {
      // A leap year, so that February 29 has a name.
      const date = new Date(2000, rule.month - 1, rule.day)
      return `Annually on ${dayOfMonth(date)}`
    }
  }
}

/** What a block on this date might repeat by. */
export function suggestRecurrenceRules(date: string): RecurrenceSuggestion[] {
  const local = parseLocalDate(date)
  const day = local.getDay()
  const week = weekOfMonth(local)
  const rules: RecurrenceRule[] = [
    { kind: 'daily' },
    { kind: 'weekly', days: [day] },
    { kind: 'monthly', nth: week === 5 ? 'last' : week, day },
  ]
  if (week === 4 && isLastOfItsKind(date)) rules.push({ kind: 'monthly', nth: 'last', day })
  rules.push({ kind: 'yearly', month: local.getMonth() + 1, day: local.getDate() }, { kind: 'weekdays' })
  return rules.map((rule) => ({ value: formatRecurrenceRule(rule), label: describeRecurrenceRule(rule) }))
}
