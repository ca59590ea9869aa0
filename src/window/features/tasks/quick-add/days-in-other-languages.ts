import { once } from '#core/lib/once.ts'
import { LANGUAGES } from '#shared/language/index.ts'
import { foldSearchText } from '#shared/search/index.ts'
import { wordsFrom } from './typed-words.ts'

const AHEAD = [
  [1, 'day'],
  [2, 'day'],
  [3, 'day'],
  [1, 'week'],
  [2, 'week'],
  [1, 'month'],
] as const

/** "Do 15:30", "Do um 15:30", "lun. à 15:30": elsewhere, "Do" and "so" are English words. */
const BEFORE_TIME = String.raw`(?=[.,]*\s+(?:(?:um|ab|a|a\s+las?)\s+)?\d{1,2}[:.]\d{2})`

/** "Am 12.", "le 12/1" */
const DAY_OF_MONTH = String.raw`(?:(?:am|le|el)\s+)?\d{1,2}[./]\d{1,2}${BEFORE_TIME}|(?:am|le|el)\s+\d{1,2}${BEFORE_TIME}`

const WEEKEND = ['wochenende', 'week-?end', 'fin\\s+de\\s+semana']

/** "Morgen", "in 3 Tagen", "in einer Woche", "Montag", "montags", "Mo 15:30", "22. Januar", "22. Jan" */
function daysIn(language: string): string[] {
  const locale = new Intl.Locale(language, { numberingSystem: 'latn' })
  const format = (options: Intl.DateTimeFormatOptions) => {
    const { format: write } = new Intl.DateTimeFormat(locale, options)
    return (date: Date) => foldSearchText(write(date)).replace(/\.$/, '')
  }
  const ahead = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' })
  const counted = new Intl.RelativeTimeFormat(locale)
  const week = Array.from({ length: 7 }, (_, day) => new Date(2027, 0, 1 + day))
  const year = Array.from({ length: 12 }, (_, month) => new Date(2027, month, 22))
  const dates = [
    ...year.map(format({ month: 'long', day: 'numeric' })),
    ...year.map(format({ month: 'short', day: 'numeric' })),
  ]
  return [
    ...AHEAD.map(([count, unit]) => foldSearchText(ahead.format(count, unit))),
    ...AHEAD.map(([count, unit]) => foldSearchText(counted.format(count, unit)).replace(/\d+/, String.raw`\S+`)),
    ...week.map(format({ weekday: 'long' })).map((name) => String.raw`${name}\p{L}*`),
    ...week
      .map(format({ weekday: 'short' }))
      .map((name) => String.raw`${name}${BEFORE_TIME}|(?<=:\d{2}\s+)${name}(?=\.?$)`),
    ...dates.map((date) => date.replace(/\d+/, String.raw`\d+`).replace(/ de /, ' (?:de )?')),
  ].map((name) => name.replace('dentro de', '(?:dentro de|en)'))
}

/** In the languages of the interface and of the system, and in German. */
const anyDay = once(() => {
  const languages = new Set([...LANGUAGES, 'de', ...navigator.languages])
  return wordsFrom(
    ...[...languages].filter((language) => !language.startsWith('en')).flatMap(daysIn),
    ...WEEKEND,
    DAY_OF_MONTH,
  )
})

/** Whether a text names a day other than today in a language that isn't read. */
export const namesForeignDay = (text: string): boolean => anyDay().test(foldSearchText(text))
