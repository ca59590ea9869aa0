import { expect, test } from 'vitest'
import { addDaysToDate } from '#shared/paths/index.ts'
import { recurringSeriesModel as model } from './recurring-series.ts'
import {
  describeRecurrenceRule,
  formatRecurrenceRule,
  matchesRecurrenceRule,
  parseRecurrenceRule,
  suggestRecurrenceRules,
} from './index.ts'

const written = (text: string) => {
  const rule = parseRecurrenceRule(text)
  return rule && formatRecurrenceRule(rule)
}

test('rules are read leniently and written in one way', () => {
  const rules = { 'WEEKLY:Fri,mon,xyz,fri': 'weekly:mon,fri', 'monthly:lastFri': 'monthly:lastfri', Daily: 'daily' }
  for (const [text, rule] of Object.entries(rules)) expect(written(text)).toBe(rule)
  const wrong = [
    '',
    'weekly:',
    'weekly:xyz',
    'monthly:6mon',
    'monthly:2xyz',
    'yearly:13-01',
    'yearly:1-1',
    'daily:',
    'x',
  ]
  expect(wrong.filter(written)).toEqual([])
})

test('rules fall on their days', () => {
  // The days of 2024, a leap year, and 2025.
  const dates = Array.from({ length: 731 }, (_, day) => addDaysToDate('2024-01-01', day))
  const days = (text: string, from: string, to: string) =>
    dates.filter((date) => date >= from && date <= to && matchesRecurrenceRule(parseRecurrenceRule(text)!, date))
  const cases: [rule: string, from: string, to: string, days: string[]][] = [
    ['weekdays', '2025-02-28', '2025-03-03', ['2025-02-28', '2025-03-03']],
    ['weekly:sun,wed', '2025-03-01', '2025-03-08', ['2025-03-02', '2025-03-05']],
    ['monthly:lastfri', '2025-02-01', '2025-05-31', ['2025-02-28', '2025-03-28', '2025-04-25', '2025-05-30']],
    ['monthly:5fri', '2025-01-01', '2025-05-31', ['2025-01-31', '2025-05-30']],
    ['yearly:02-29', '2024-01-01', '2025-12-31', ['2024-02-29']],
    ['yearly:02-30', '2024-01-01', '2025-12-31', []],
  ]
  for (const [rule, from, to, found] of cases) expect([rule, days(rule, from, to)]).toEqual([rule, found])
})

test('a date suggests the rules that fall on it', () => {
  const monthly = (date: string) =>
    suggestRecurrenceRules(date).flatMap(({ value, label }) => (value.startsWith('monthly') ? [label] : []))
  expect(suggestRecurrenceRules('2025-02-24').map(({ value }) => value)).toEqual([
    'daily',
    'weekly:mon',
    'monthly:4mon',
    'monthly:lastmon',
    'yearly:02-24',
    'weekdays',
  ])
  expect(monthly('2025-03-24')).toEqual(['Monthly on the fourth Monday'])
  expect(monthly('2025-03-31')).toEqual(['Monthly on the last Monday'])
  expect(describeRecurrenceRule(parseRecurrenceRule('weekly:wed,mon')!)).toBe('Weekly on Mon, Wed')
})

test('a series keeps to its bounds, and lines that are none are left out', () => {
  const series = model.parse(
    [
      '- 09:00-09:15 Daily @repeat:daily @id:a @from:2025-03-05 @until:2025-03-08 @skip:2025-03-07,nonsense',
      '- 10:00-11:00 No rule @repeat:sometimes @id:b @from:2025-03-05',
      '- 10:00-11:00 No id @repeat:daily @from:2025-03-05',
    ].join('\r\n'),
  )
  const dates = Array.from({ length: 6 }, (_, day) => `2025-03-0${day + 4}`)
  expect(model.occurrences(series, dates).map(({ date }) => date)).toEqual(['2025-03-05', '2025-03-06', '2025-03-08'])
  expect(model.withSkip(series[0]!, '2025-03-06').skip).toBe('2025-03-06,2025-03-07')
})
