import { dailyNoteDateOf } from '../daily-notes/daily-note-days.ts'
import { createPendingChanges } from '../lib/pending-changes.ts'
import type { PlannerDay } from './planner-calendar.ts'
import { findRecurringBlocksNote } from './planner-notes.ts'
import { recurringSeriesModel, type RecurringSeries } from './recurring-series.ts'
import {
  formatTimeBlockLine,
  mergeTimeBlock,
  timeBlockGrammar,
  type NewTimeBlock,
  type TimeBlock,
  type TimeBlockPatch,
} from './time-blocks.ts'

/** What the notes say about some dates. */
export interface PlannerPlan {
  days: readonly PlannerDay[]
  series: readonly RecurringSeries[]
  /** The note of the recurring blocks. */
  seriesPath: string | null
}

export type PlanChange = (plan: PlannerPlan) => PlannerPlan

/** Takes over what a planner has written: reading it again may take seconds. */
export function writtenNote(path: string, text: string): PlanChange {
  if (path === findRecurringBlocksNote()) {
    const series = recurringSeriesModel.parse(text)
    return (plan) => ({ ...plan, series, seriesPath: path })
  }
  const date = dailyNoteDateOf(path)
  const blocks = timeBlockGrammar.parse(text)
  const isMeant = (day: PlannerDay) => day.date === date && (day.path ?? path) === path
  return (plan) => ({ ...plan, days: plan.days.map((day) => (isMeant(day) ? { date: day.date, path, blocks } : day)) })
}

/** The changes of blocks that are still to be written, by the path of their vault, for all planners of the window. */
export const pendingBlocks = createPendingChanges<string | null, PlannerPlan>()

const changeDay = (date: string, change: (day: PlannerDay) => PlannerDay): PlanChange => {
  return (plan) => ({ ...plan, days: plan.days.map((day) => (day.date === date ? change(day) : day)) })
}

export const withoutBlock = (date: string, { line, raw }: TimeBlock): PlanChange =>
  changeDay(date, (day) => {
    const equal = day.blocks.filter((one) => one.raw === raw)
    const gone = equal.find((one) => one.line === line) ?? equal[0]
    return gone ? { ...day, blocks: day.blocks.filter((one) => one !== gone) } : day
  })

/** `path` is that of the day's note, which may not exist yet. */
export const withBlock = (date: string, path: string, block: TimeBlock): PlanChange =>
  changeDay(date, (day) => {
    if (day.blocks.some(({ raw }) => raw === block.raw)) return day
    const blocks = [...day.blocks, block].sort((one, other) => one.start - other.start)
    return { ...day, path: day.path ?? path, blocks }
  })

export const withoutOccurrence = (seriesId: string, date: string): PlanChange => {
  return (plan) => ({
    ...plan,
    series: plan.series.map((one) => (one.id === seriesId ? { ...one, skips: [...one.skips, date] } : one)),
  })
}

/** Tasks without a line count as those of line -1. */
let expected = -1

/** A block as it will be read from its note. Nobody knows its line yet, so it gets a number that no line has. */
function readBack(text: string): TimeBlock {
  const [first] = timeBlockGrammar.parse(text).sort((one, other) => one.line - other.line)
  return { ...first!, line: --expected }
}

export const expectedBlock = (block: NewTimeBlock, childLines: readonly string[] = []): TimeBlock =>
  readBack([formatTimeBlockLine(block), ...childLines].join('\n'))

/** A block that stays in its note. Only if its start changes does it get another place there. */
export function changedBlock(block: TimeBlock, patch: TimeBlockPatch): TimeBlock {
  const isInPlace = patch.start === undefined || patch.start === block.start
  if (!isInPlace) return movedBlock(block, patch)
  const line = formatTimeBlockLine(mergeTimeBlock(block, patch), block.indent)
  return { ...readBack([line, ...block.childLines].join('\n')), line: block.line }
}

export function movedBlock(block: TimeBlock, patch: TimeBlockPatch): TimeBlock {
  const { childLines } = timeBlockGrammar.remove([block.raw, ...block.childLines].join('\n'), { ...block, line: 0 })
  return expectedBlock(mergeTimeBlock(block, patch), childLines)
}
