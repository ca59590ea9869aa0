import { dailyNotePathOf } from '../daily-notes/daily-note-map.ts'
import { readPlannerNote, writePlannerNote } from './planner-notes.ts'
import { recurringSeriesModel, type RecurringSeries } from './recurring-series.ts'
import { isSameBlock, StaleTimeBlockError, timeBlockGrammar, type TimeBlockPatch } from './time-blocks.ts'

/** Each day that gets a block of its own changes the line of the series, so only its id tells where it is now. */
function findSeries(text: string, { id, block }: RecurringSeries): RecurringSeries {
  const now = recurringSeriesModel.parse(text).find((one) => one.id === id)
  if (!now || !isSameBlock(now.block, block)) throw new StaleTimeBlockError()
  return now
}

/** Throws if this day has left the series since it was loaded. */
export async function checkOccurrence(path: string, series: RecurringSeries, date: string): Promise<void> {
  if (findSeries(await readPlannerNote(path), series).skips.includes(date)) throw new StaleTimeBlockError()
}

export async function writeSeries(
  path: string,
  series: RecurringSeries,
  patchOf: (now: RecurringSeries) => TimeBlockPatch,
): Promise<void> {
  await writePlannerNote(path, (text) => {
    const now = findSeries(text, series)
    return timeBlockGrammar.update(text, now.block, patchOf(now))
  })
}

export async function deleteSeriesLines(path: string, series: RecurringSeries): Promise<void> {
  const { childLines } = series.block
  await writePlannerNote(path, (text) =>
    timeBlockGrammar.delete(text, { ...findSeries(text, series).block, childLines }),
  )
}

/**
 * The block from which a series was made stands for its first day. It changes with the series, except what the user has
 * changed on this day alone, and unless it is done.
 */
export async function changeFirstDay({ id, from, block: old }: RecurringSeries, patch: TimeBlockPatch): Promise<void> {
  const path = dailyNotePathOf(from)
  if (path === null) return
  await writePlannerNote(path, (text) => {
    const first = timeBlockGrammar.parse(text).find(({ fields, done }) => fields.series === id && !done)
    if (!first) return null
    const isSameTime = first.start === old.start && first.end === old.end
    const follows: Record<string, boolean> = {
      start: isSameTime,
      end: isSameTime,
      title: first.title === old.title,
      tag: first.tag === old.tag,
    }
    const changes = Object.entries(patch).filter(([name]) => follows[name])
    return changes.length ? timeBlockGrammar.update(text, first, Object.fromEntries(changes)) : null
  })
}
