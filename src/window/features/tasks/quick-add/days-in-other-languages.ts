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

/** Alone, "Do" and "so" are English words. */
const BEFORE_TIME = String.raw`(?=[.,]*\s+(?:um\s+)?\d{1,2}[:.]\d{2})`

/** "Morgen", "in 3 Tagen", "Montag", "Mo 15:30", "22. Januar" */
function daysIn(language: string): string[] {
  const locale = new Intl.Locale(language, { numberingSystem: 'latn' })
  const ahead = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' })
  const weekday = new Intl.DateTimeFormat(locale, { weekday: 'long' })
  const shortWeekday = new Intl.DateTimeFormat(locale, { weekday: 'short' })
  const date = new Intl.DateTimeFormat(locale, { month: 'long', day: 'numeric' })
  const week = Array.from({ length: 7 }, (_, day) => new Date(2027, 0, 1 + day))
  const names = [
    ...AHEAD.map(([count, unit]) => ahead.format(count, unit)),
    ...week.map((day) => weekday.format(day)),
    ...Array.from({ length: 12 }, (_, month) => date.format(new Date(2027, month, 22))),
  ].map((name) => foldSearchText(name).replace(/\d+/, String.raw`\d+`))
  const shortNames = week.map((day) => foldSearchText(shortWeekday.format(day)).replace(/\.$/, '') + BEFORE_TIME)
  return [...names, ...shortNames]
}

/** In the languages of the interface and of the system, and in German. */
const anyDay = once(() => {
  const languages = new Set([...LANGUAGES, 'de', ...navigator.languages])
  return wordsFrom(...[...languages].filter((language) => !language.startsWith('en')).flatMap(daysIn))
})

/** Whether a text names a day other than today in a language that isn't read. */
export const namesForeignDay = (text: string): boolean => anyDay().test(foldSearchText(text))
