import { dateFormat } from '#core/language/index.ts'
import { Columns3, FileText, Paperclip, PenTool } from 'lucide-react'
import {
  formatPlannerTime,
  StaleTimeBlockError,
  weekdayShort,
  type PlannerTimeFormat,
  type SeriesOccurrence,
  type TimeBlock,
} from '#core/planner/index.ts'
import type { TimeBlockAttachment } from '#core/planner/time-blocks.ts'
import type { IconShape } from '#core/ui/parts/icon.tsx'
import type { Spot } from '#core/ui/parts/place.ts'
import { uiController } from '#core/workspace/index.ts'
import { withoutFrontMatter } from '#shared/markdown/index.ts'
import { daysBetween, localDateKey, parseLocalDate } from '#shared/paths/index.ts'
import { plannedDateOf, type TaskInfo } from '#shared/tasks/index.ts'

// Lengths are in pixels.
export const PLANNER_HOUR_HEIGHT = 48
export const PLANNER_SNAP_MINUTES = 15
/** How far a pointer travels before a press becomes a drag. */
export const PLANNER_DRAG_THRESHOLD = 4
/** A narrower planner shows one day. */
export const PLANNER_NARROW_WIDTH = 640
export const CALENDAR_REFRESH_MS = 5 * 60_000
export const ALL_DAY_VISIBLE_ITEMS = 3
export const PLANNER_CARD_WIDTH = 380
export const PLANNER_CARD_MARGIN = 12
export const CARRIED_POPOVER_WIDTH = 240
export const PLANNER_ITEM_LINE_HEIGHT = 15
export const PLANNER_ITEM_TIME_HEIGHT = 14
export const PLANNER_ITEM_PADDING = 10
export const PLANNER_PRINT_PAGE_HEIGHT = 600
export const ALLOCATION_SLOT_MINUTES = 5
export const DURATION_CHOICES: readonly number[] = [15, 30, 45, 60, 90, 120]
/** From Sunday. */
export const WEEKDAY_LETTERS: readonly string[] = ['S', 'M', 'T', 'W', 'T', 'F', 'S']

/** For what no type of the user's covers. */
export const UNTYPED_BLOCK_TYPE = { id: '__untyped', label: 'Other blocks', color: '#94a3b8' }
export const CALENDAR_BLOCK_TYPE = { id: '__calendar', label: 'Calendar', color: '#64748b' }

export const ATTACHMENT_KIND_ICONS: Record<TimeBlockAttachment['kind'], IconShape> = {
  note: FileText,
  sketch: PenTool,
  board: Columns3,
  file: Paperclip,
}

export const blockKey = (date: string, { line, start }: TimeBlock): string => `${date}:${line}:${start}`
export const occurrenceKey = ({ seriesId, date }: SeriesOccurrence): string => `occ:${seriesId}:${date}`
export const taskKey = ({ task }: TaskInfo): string => `task:${task.id}`
export const isDoneTask = ({ type }: TaskInfo): boolean => type === 'DONE'

export const snapToGrid = (minutes: number): number => Math.floor(minutes / PLANNER_SNAP_MINUTES) * PLANNER_SNAP_MINUTES
export const roundToGrid = (minutes: number): number =>
  Math.round(minutes / PLANNER_SNAP_MINUTES) * PLANNER_SNAP_MINUTES
export const clampPlannerValue = (value: number, low: number, high: number): number =>
  Math.min(high, Math.max(low, value))
export const minutesToPixels = (minutes: number): number => (minutes / 60) * PLANNER_HOUR_HEIGHT

export function nowMinutes(): number {
  const now = new Date()
  return now.getHours() * 60 + now.getMinutes()
}

export type BlockSize = 'normal' | 'compact' | 'short' | 'tiny'

export function blockSize(minutes: number): BlockSize {
  if (minutes >= 60) return 'normal'
  if (minutes >= 45) return 'compact'
  return minutes >= 30 ? 'short' : 'tiny'
}

/** Such as "45m", "1.5h" and "2h". */
export const formatMinutesShort = (minutes: number): string =>
  minutes < 60 ? `${Math.round(minutes)}m` : `${Math.round(minutes / 6) / 10}h`

export function formatMinutesAgo(time: number): string {
  const minutes = Math.round((Date.now() - time) / 60_000)
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes} min ago`
  const hours = Math.round(minutes / 60)
  if (hours < 24) return `${hours} h ago`
  const days = Math.round(hours / 24)
  return days === 1 ? '1 day ago' : `${days} days ago`
}

const shortDay = dateFormat({ month: 'short', day: 'numeric' })
const dayOfYear = dateFormat({ month: 'short', day: 'numeric', year: 'numeric' })

function pastDay(date: string, today: string): string {
  if (daysBetween(date, today) < 7) return weekdayShort(date)
  const isThisYear = date.slice(0, 4) === today.slice(0, 4)
  return (isThisYear ? shortDay : dayOfYear)(parseLocalDate(date))
}

/** The day that a task is left from, such as "Due Mon 9am". */
export function carriedTaskLabel(info: TaskInfo, today: string, format: PlannerTimeFormat): string {
  const date = (info.overdue ? info.fields.due : plannedDateOf(info)) ?? today
  const time = info.time ? ` ${formatPlannerTime(info.time.start, format)}` : ''
  return `${info.overdue ? 'Due ' : ''}${pastDay(date, today)}${time}`
}

export const carriedSummary = (overdue: number, earlier: number): string =>
  [overdue && `${overdue} overdue`, earlier && `${earlier} from earlier`].filter(Boolean).join(', ')

export const lowerFirst = (text: string): string => text.charAt(0).toLowerCase() + text.slice(1)

/** The local day of a moment. Texts of the database are in UTC without saying so. */
export function toLocalDateOrNull(value: Date | string | number | null | undefined): string | null {
  if (value === null || value === undefined) return null
  const isStored = typeof value === 'string' && /^\d{4}-\d{2}-\d{2} \d{2}:\d{2}:\d{2}$/.test(value)
  const date = new Date(isStored ? `${value.replace(' ', 'T')}Z` : value)
  return Number.isNaN(date.getTime()) ? null : localDateKey(date)
}

const NO_PREVIEW = /^(?:#|[-*+]\s+(?:\[[ xX/-]\]\s+)?\d{1,2}[:.]\d{2}\s*[-–—]|[-*+]\s+!?\[\[)/

/** The first lines that say something about the day: no headings, time blocks or links. */
export const notePreviewLines = (text: string): string[] =>
  withoutFrontMatter(text)
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !NO_PREVIEW.test(line))
    .slice(0, 5)

/** For links to calls, which calendars may hold without their beginning. */
export function withHttpScheme(link: string): string {
  const url = link.trim()
  return /^https?:\/\//i.test(url) ? url : `https://${url}`
}

export function rectOf(element: Element): Spot {
  const { top, left, right, bottom } = element.getBoundingClientRect()
  return { top, left, right, bottom }
}

/** Then the planner shows the days anew. */
export function showPlannerError(error: unknown): void {
  if (error instanceof StaleTimeBlockError) {
    uiController.showToast('That block changed in your note. Showing the latest.', 'warning')
  } else {
    uiController.showToast((error as Error | null)?.message || 'Something went wrong', 'error')
  }
}

/** For a day with a protected note. */
export const PROTECTED_DAY = "Protected: appointments can't be shown"
