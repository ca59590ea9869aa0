import { expect, test } from 'vitest'
import { addTemplateDuration, formatTemplateDate, parseTemplateDate } from './dates.ts'

test.each([
  ['YYYY-MM-DD HH:mm:ss.SSS', '2026-01-06 00:30:05.007'],
  ['[Week] W, WW, Wo', 'Week 2, 02, 2nd'],
  ['Mon []', '1stn []'],
  ['dddd ddd dd d', 'Tuesday Tue Tu 2'],
  ['Do MMMM MMM YY', '6th January Jan 26'],
  ['hh:mm A, h a', '12:30 AM, 12 am'],
  ['DDDD DDD', '006 6'],
])('%s', (format, text) => {
  expect(formatTemplateDate(new Date(2026, 0, 6, 0, 30, 5, 7), format)).toBe(text)
})

test.each([
  [new Date(2027, 0, 3), '53rd 3'],
  [new Date(2024, 11, 30), '1st 365'],
  [new Date(2026, 6, 11), '28th 192'],
])('weeks and days of the year: %s', (date, text) => {
  expect(formatTemplateDate(date, 'Wo DDD')).toBe(text)
})

test.each([
  ['05/01/26', 'DD/MM/YY', new Date(2026, 0, 5)],
  ['31.02.2026 14h', 'DD.MM.YYYY HH[h]', new Date(NaN)],
  ['2026-02-30', 'YYYY-MM-DD', new Date(2026, 2, 2)],
  ['2026-01-05', 'DD/MM/YY', new Date('2026-01-05')],
  ['0026-01-05', 'YYYY-MM-DD', new Date('0026-01-05T00:00')],
])('%s is read as %s', (text, format, date) => {
  expect(parseTemplateDate(text, format)).toEqual(date)
})

test.each([
  ['P1M', new Date(2026, 2, 3, 12)],
  ['P-1Y2DT1H', new Date(2025, 1, 2, 13)],
  ['PT-90M', new Date(2026, 0, 31, 10, 30)],
  [-7, new Date(2026, 0, 24, 12)],
  ['P1W', new Date(2026, 0, 31, 12)],
  ['p1d', new Date(2026, 0, 31, 12)],
  ['P1.5D', new Date(2026, 0, 31, 12)],
])('31 January and %s', (offset, date) => {
  expect(addTemplateDuration(new Date(2026, 0, 31, 12), offset)).toEqual(date)
})
