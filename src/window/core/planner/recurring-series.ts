import { matchesRecurrenceRule, parseRecurrenceRule, type RecurrenceRule } from './recurrence-rules.ts'
import { timeBlockGrammar, type TimeBlock } from './time-blocks.ts'

/** A block that repeats, which is a line of the note "Recurring blocks". Its dates are date keys. */
export interface RecurringSeries {
  id: string
  block: TimeBlock
  rule: RecurrenceRule
  from: string
  /** The last day of the series, or null if it has no end. */
  until: string | null
  /** Days that the series leaves out. */
  skips: string[]
}

/** A single day of a series. */
export interface SeriesOccurrence {
  seriesId: string
  date: string
  start: number
  end: number
  title: string
  tag: string | null
}

const parseSkipList = (text = '') => text.split(',').filter((date) => /^\d{4}-\d{2}-\d{2}$/.test(date))
const formatSkipList = (dates: readonly string[]) => [...new Set(dates)].sort().join(',')

/** Whether no day after this one belongs to the series. */
export const endsBy = ({ until }: RecurringSeries, date: string): boolean => until !== null && until <= date

function falls({ from, until, skips, rule }: RecurringSeries, date: string): boolean {
  if (date < from || (until && date > until) || skips.includes(date)) return false
  return matchesRecurrenceRule(rule, date)
}

/** Returns the series as it would be on this date, even if the series leaves the date out. */
export function occurrenceOf({ id, block }: RecurringSeries, date: string): SeriesOccurrence {
  const { start, end, title, tag } = block
  return { seriesId: id, date, start, end, title, tag }
}

export const recurringSeriesModel = {
  parse: (text: string): RecurringSeries[] =>
    timeBlockGrammar.parse(text).flatMap((block) => {
      const { repeat, id, from, until = null, skip } = block.fields
      const rule = parseRecurrenceRule(repeat)
      return rule && id && from ? [{ id, block, rule, from, until, skips: parseSkipList(skip) }] : []
    }),

  occurrences: (series: readonly RecurringSeries[], dates: readonly string[]): SeriesOccurrence[] =>
    series.flatMap((one) => dates.filter((date) => falls(one, date)).map((date) => occurrenceOf(one, date))),

  fieldsFor: (rule: string, id: string, from: string, skips: readonly string[] = []): Record<string, string> => ({
    repeat: rule,
    id,
    from,
    ...(skips.length > 0 && { skip: formatSkipList(skips) }),
  }),

  withSkip: ({ block, skips }: RecurringSeries, date: string): Record<string, string> => ({
    ...block.fields,
    skip: formatSkipList([...skips, date]),
  }),

  /** Ends the series with this day. The day itself and all earlier ones stay. */
  withEnd: (series: RecurringSeries, date: string): Record<string, string> => ({
    ...series.block.fields,
    ...(!endsBy(series, date) && { until: date }),
  }),

  /** A rule that is chosen on the last day of a series continues the series. */
  withRepeat(series: RecurringSeries, rule: string, date: string): Record<string, string> {
    const { until, ...fields } = series.block.fields
    return { ...fields, repeat: rule, ...(until && !endsBy(series, date) && { until }) }
  },
}
