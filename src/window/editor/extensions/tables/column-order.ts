/**
 * Returns the value by which a cell is sorted, or null if the cell is of another kind. If a value is ambiguous, the
 * other cells of the column decide, and otherwise the user's language.
 */
type Reader = (filled: readonly string[], language: string | undefined) => ((text: string) => number | null) | null

const withoutUnit = (text: string) =>
  text
    .replace(/[\p{Sc}%]/gu, '')
    .trim()
    .replace(/^[−–-]\s*/, '-')

const POINT_NUMBER = /^[+-]?(?:[1-9]\d{0,2}(?:[,\s'’]\d{3})+|\d*)(?:\.\d+)?$/
const COMMA_NUMBER = /^[+-]?(?:[1-9]\d{0,2}(?:[.\s'’]\d{3})+|\d*)(?:,\d+)?$/

/** Returns the decimal sign of a number, or undefined if it is ambiguous, as in "1.234". */
function decimalSign(number: string): string | undefined {
  const signs = number.replace(/[^.,]/g, '')
  const last = signs.at(-1)
  if (!last) return undefined
  if (signs.indexOf(last) < signs.length - 1) return last === '.' ? ',' : '.'
  return signs.length === 1 && /^[+-]?[1-9]\d{0,2}[.,]\d{3}$/.test(number) ? undefined : last
}

const readNumbers: Reader = (filled, language) => {
  const numbers = new Set(filled.map(withoutUnit))
  // If 1.9 is followed by 1.10, these are chapters and no numbers.
  for (const number of numbers) if (/^\d+\.9$/.test(number) && numbers.has(number.replace(/9$/, '10'))) return null
  const told = [...numbers].map(decimalSign).find(Boolean)
  const usual = told ?? new Intl.NumberFormat(language).formatToParts(0.5).find(({ type }) => type === 'decimal')?.value
  return (text) => {
    const number = withoutUnit(text)
    const hasComma = (decimalSign(number) ?? usual) === ','
    if (!/\d/.test(number) || !(hasComma ? COMMA_NUMBER : POINT_NUMBER).test(number)) return null
    return Number(number.replace(hasComma ? /[.\s'’]/g : /[,\s'’]/g, '').replace(',', '.'))
  }
}

const YEAR_FIRST = /^(\d{4})([-/.])(\d{1,2})\2(\d{1,2})$/
const YEAR_LAST = /^(\d{1,2})([-/.])\s?(\d{1,2})\2\s?(\d{4}|\d{2})?$/
const NAMED_MONTH = /^(?:(\d{1,2})\S{0,2} (?:de )?(\p{L}+)|(\p{L}+)\.? (\d{1,2}))\S{0,2}(?: de)? (\d{4})$/u

function monthNames(language: string | undefined): Map<string, number> {
  const names = new Map<string, number>()
  for (const month of ['long', 'short'] as const) {
    for (const locale of ['en', language]) {
      // Some languages inflect the month's name if there is a day.
      const format = new Intl.DateTimeFormat(locale, { month, day: 'numeric' })
      for (let index = 0; index < 12; index++) {
        const name = format.formatToParts(new Date(2000, index)).find(({ type }) => type === 'month')!.value
        names.set(name.toLowerCase().replace('.', ''), index + 1)
      }
    }
  }
  return names
}

function dayOf(year: number, month: number, day: number): number | null {
  if (month < 1 || month > 12 || day < 1 || day > 31) return null
  const century = year >= 100 ? 0 : year < 70 ? 2000 : 1900
  return ((century + year) * 12 + month) * 31 + day
}

const readDates: Reader = (filled, language) => {
  const parts = filled.map((text) => YEAR_LAST.exec(text.trim()))
  const tells = (place: number) => parts.some((found) => found && Number(found[place]) > 12)
  const order = new Intl.DateTimeFormat(language).formatToParts(0).map(({ type }) => type)
  const isDayFirst = tells(1) || (!tells(3) && order.indexOf('day') < order.indexOf('month'))
  const thisYear = new Date().getFullYear()
  let months: Map<string, number> | undefined
  return (written) => {
    const text = written.trim()
    const plain = YEAR_FIRST.exec(text)
    if (plain) return dayOf(Number(plain[1]), Number(plain[3]), Number(plain[4]))
    const numbers = YEAR_LAST.exec(text)
    if (numbers) {
      const [, first, sign, second, year] = numbers
      // "24.12." is a date, but "1/2/" isn't.
      if (!year && sign !== '.') return null
      const [a, b] = [Number(first), Number(second)]
      const dayLeads = b <= 12 && (a > 12 || sign === '.' || isDayFirst)
      return dayOf(Number(year ?? thisYear), dayLeads ? b : a, dayLeads ? a : b)
    }
    const named = NAMED_MONTH.exec(text)
    if (!named) return null
    months ??= monthNames(language)
    const month = months.get((named[2] ?? named[3])!.toLowerCase())
    return month ? dayOf(Number(named[5]), month, Number(named[1] ?? named[4])) : null
  }
}

/** Returns how to compare the cells of a column: as numbers or as dates if all of them are, and otherwise as words. */
export function columnOrder(texts: readonly string[], language?: string): (a: string, b: string) => number {
  const filled = texts.filter((text) => text.trim())
  for (const reader of [readNumbers, readDates]) {
    const read = reader(filled, language)
    const values = new Map(filled.map((text) => [text, read?.(text) ?? null]))
    if (!values.size || [...values.values()].includes(null)) continue
    const valueOf = (text: string) => values.get(text) ?? -Infinity
    // The difference of two empty cells is not a number.
    return (a, b) => valueOf(a) - valueOf(b) || 0
  }
  return new Intl.Collator(language, { usage: 'sort', sensitivity: 'base', numeric: true }).compare
}
