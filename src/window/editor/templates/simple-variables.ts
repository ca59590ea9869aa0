import { linkName } from '#core/note-files/note-names.ts'
import { collectNoteTags } from '#shared/markdown/index.ts'
import { stripLockedSuffix } from '#shared/paths/index.ts'
import { addTemplateDuration, formatTemplateDate } from '#workers/templates/dates.ts'

/** Stands in a text for the place of the caret. */
export const TEMPLATE_CURSOR_MARKER = '\0__YORV_CURSOR__\0'
export const DEFAULT_TEMPLATE_DATE_FORMAT = 'YYYY-MM-DD'

export interface SimpleTemplateFileInfo {
  path: string
  folder: string
  title: string
  tags: string[]
}

export interface SimpleTemplateOptions {
  now?: Date
  dateFormat?: string
  file?: SimpleTemplateFileInfo
  title?: string
  selection?: string
  clipboard?: string
  /** Puts something else in the place of texts that come from the user's notes and clipboard. */
  hold?(text: string): string
}

const PLACEHOLDER = /\{\{([^}]{1,1000})\}\}/g
const DATE = /^(date|today|tomorrow|yesterday)(?:([+-])(\d+)([a-z]+))?(?::([^]+))?$/i
const TIME = /^(time|datetime)(?::([^]+))?$/i

export const newUuid = (): string => crypto.randomUUID()

export function simpleTemplateFileInfo(notePath: string | null, text: string): SimpleTemplateFileInfo | undefined {
  if (!notePath) return undefined
  const end = notePath.lastIndexOf(notePath.includes('/') ? '/' : '\\')
  return {
    path: stripLockedSuffix(notePath),
    folder: notePath.slice(0, Math.max(end, 0)),
    title: linkName(notePath.slice(end + 1)),
    tags: collectNoteTags(text),
  }
}

/** The last day of a month stays one: a month after 31 January is the end of February. */
function addMonths(date: Date, months: number): Date {
  const moved = new Date(date)
  moved.setMonth(date.getMonth() + months)
  if (moved.getDate() !== date.getDate()) moved.setDate(0)
  return moved
}

function shiftDate(date: Date, count: number, unit: string): Date {
  switch (unit.toLowerCase()) {
    case 'd':
      return addTemplateDuration(date, count)
    case 'w':
      return addTemplateDuration(date, count * 7)
    case 'm':
      return addMonths(date, count)
    case 'y':
      return addMonths(date, count * 12)
    default:
      return date
  }
}

/** Fills the `{{…}}` of a template; what it does not know stays as it is written. */
export function renderSimpleTemplate(text: string, options: SimpleTemplateOptions = {}): string {
  const { now = new Date(), dateFormat = DEFAULT_TEMPLATE_DATE_FORMAT, file, hold = (held: string) => held } = options
  const format = (pattern: string) => formatTemplateDate(now, pattern)
  const values: Record<string, () => string> = {
    cursor: () => TEMPLATE_CURSOR_MARKER,
    selection: () => hold(options.selection ?? ''),
    clipboard: () => hold(options.clipboard ?? ''),
    uuid: newUuid,
    title: () => hold(options.title ?? file?.title ?? ''),
    'file.path': () => hold(file?.path ?? ''),
    'file.folder': () => hold(file?.folder ?? ''),
    'file.title': () => hold(file?.title ?? ''),
    'file.name': () => hold(file?.title ?? ''),
    'file.basename': () => hold(file?.title ?? ''),
    'file.tags': () => hold(file?.tags.join(', ') ?? ''),
    year: () => format('YYYY'),
    month: () => format('MMMM'),
    day: () => format('D'),
    weekday: () => format('dddd'),
    timestamp: () => now.toISOString(),
  }

  return text.replace(PLACEHOLDER, (whole, inner: string) => {
    const key = inner.trim()
    const name = key.toLowerCase()
    if (Object.hasOwn(values, name)) return values[name]!()
    const time = TIME.exec(key)
    if (time) return format(time[2] ?? (time[1]!.toLowerCase() === 'time' ? 'HH:mm' : `${dateFormat} HH:mm`))
    const date = DATE.exec(key)
    if (!date) return whole
    const [, base, sign, count, unit = '', pattern = dateFormat] = date
    const start = addTemplateDuration(now, { tomorrow: 1, yesterday: -1 }[base!.toLowerCase()] ?? 0)
    return formatTemplateDate(shiftDate(start, Number(`${sign ?? ''}${count ?? 0}`), unit), pattern)
  })
}

export function extractCursorMarker(text: string): { text: string; cursorOffset: number | null } {
  const at = text.indexOf(TEMPLATE_CURSOR_MARKER)
  return { text: text.replaceAll(TEMPLATE_CURSOR_MARKER, ''), cursorOffset: at < 0 ? null : at }
}
