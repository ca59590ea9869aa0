import { blockTypeRgb, resolveBlockType, type PlannerBlockType, type TimeBlock } from '#core/planner/index.ts'
import { escapeHtmlAttribute } from '#editor/dialect/escapes.ts'
import { layoutLanes } from '../grid/layout-lanes.ts'
import { PLANNER_PRINT_PAGE_HEIGHT } from '../planner-view.ts'

interface PlannerPrintInput {
  title: string
  /** The columns. */
  dates: readonly string[]
  days: readonly { date: string; blocks: readonly TimeBlock[] }[]
  events: readonly { date: string; start: number; end: number; title: string }[]
  types: readonly PlannerBlockType[]
  /** Of the program's language. */
  direction: string
  /** The declaration of the face in which the page is set. */
  fontFace: string
  /** Minutes of the day, as all times here. */
  workStart: number
  workEnd: number
  labels: { day(date: string): string; time(minutes: number): string; hour(hour: number): string }
}

interface PrintedItem {
  start: number
  end: number
  title: string
  rgb: string
  detail: string
  look: '' | 'event' | 'done'
}

const UNTYPED_COLOR = '#64748b'
const SMALLEST_ITEM = 14
/** Lower items have one line. */
const TWO_LINES = 24
const THREE_LINES = 34

const STYLE = `
  @page { size: A4 landscape; margin: 10mm }
  * { box-sizing: border-box; margin: 0 }
  body { color: #1d2430; background: #fff; font: 9px/1.25 Inter, 'Segoe UI', Helvetica, Arial, sans-serif; print-color-adjust: exact; -webkit-print-color-adjust: exact }
  header { display: flex; align-items: baseline; gap: 16px; height: 30px; overflow: hidden }
  h1 { font-size: 16px; font-weight: 600; white-space: nowrap }
  ul { display: flex; flex-wrap: wrap; gap: 2px 12px; padding: 0; list-style: none; color: #4c5563 }
  li i { display: inline-block; width: 7px; height: 7px; margin-inline-end: 4px; border-radius: 50%; background: rgb(var(--rgb)) }
  h1, h2, .hours span, .item, .item b, .item small { unicode-bidi: plaintext; text-align: -webkit-match-parent }
  .week { display: grid; grid-template-columns: 44px repeat(var(--days), minmax(0, 1fr)) }
  h2 { padding: 0 4px; height: 20px; font-size: 11px; font-weight: 600; white-space: nowrap; overflow: hidden }
  .hours, .day { position: relative; height: ${PLANNER_PRINT_PAGE_HEIGHT}px }
  .day { border-inline-start: 1px solid #d5dae2 }
  .hours span { position: absolute; inset-inline-end: 6px; translate: 0 -50%; color: #5f6876; white-space: nowrap }
  .day hr { position: absolute; inset-inline: 0; border: 0; border-top: 1px solid #e6e9ee }
  .item { position: absolute; overflow: hidden; padding: 1px 4px; border-radius: 3px; background: color-mix(in srgb, rgb(var(--rgb)) 16%, #fff); overflow-wrap: anywhere }
  .item b { display: block; font-weight: 600 }
  .item small { display: block; font-size: 8px; color: #4c5563 }
  .low { line-height: 1; white-space: nowrap; text-overflow: ellipsis }
  .low b, .low small { display: inline; margin-inline-end: 4px }
  .low b { unicode-bidi: normal }
  .event { background: #eceef1 }
  .done { opacity: .6 }`

const rgbStyle = (rgb: string) => `--rgb:${rgb}`

function blockItem(block: TimeBlock, types: readonly PlannerBlockType[]): PrintedItem {
  const { type, title } = resolveBlockType(block.title, block.tag, types)
  const attached = block.attachments.map(({ label }) => label).join(', ')
  return {
    start: block.start,
    end: block.end,
    title: block.done ? `✓ ${title}` : title,
    rgb: blockTypeRgb(type?.color ?? UNTYPED_COLOR),
    detail: [type?.name, attached].filter(Boolean).join(' · '),
    look: block.done ? 'done' : '',
  }
}

/** Whole hours that hold the work day and everything planned. */
function hoursOf({ dates, days, events, workStart, workEnd }: PlannerPrintInput): { first: number; last: number } {
  const planned = [...events, ...days.flatMap(({ date, blocks }) => blocks.map((block) => ({ ...block, date })))]
  const shown = planned.filter(({ date }) => dates.includes(date))
  const first = Math.max(0, Math.floor(Math.min(workStart, ...shown.map(({ start }) => start)) / 60))
  const last = Math.min(24, Math.ceil(Math.max(workEnd, ...shown.map(({ end }) => end)) / 60))
  return { first: Math.min(first, 23), last: Math.max(last, Math.min(first, 23) + 1) }
}

/** Makes a page of its own, whose grid is equally high for any number of hours. */
function build(input: PlannerPrintInput): string {
  const { title, dates, days, events, types, labels } = input
  const { first, last } = hoursOf(input)
  const hourHeight = PLANNER_PRINT_PAGE_HEIGHT / (last - first)
  const topOf = (minutes: number) => ((minutes - first * 60) / 60) * hourHeight
  const hours = Array.from({ length: last - first + 1 }, (_, at) => first + at)
  const lines = hours.map((hour) => `<hr style="top:${topOf(hour * 60)}px">`).join('')

  const column = (date: string): string => {
    const items: PrintedItem[] = [
      ...events
        .filter((event) => event.date === date)
        .map((event) => ({ ...event, rgb: '', detail: '', look: 'event' as const })),
      ...days.filter((day) => day.date === date).flatMap((day) => day.blocks.map((block) => blockItem(block, types))),
    ]
    const lanes = layoutLanes(items.map(({ start, end }, at) => ({ key: String(at), start, end })))
    const printed = items.map(({ start, end, title: name, rgb, detail, look }, at) => {
      const { lane, lanes: count } = lanes.get(String(at))!
      const height = Math.max(SMALLEST_ITEM, topOf(end) - topOf(start) - 2)
      const place = [
        `top:${topOf(start)}px`,
        `height:${height}px`,
        `inset-inline-start:calc(${(lane / count) * 100}% + 1px)`,
        `width:calc(${100 / count}% - 2px)`,
        ...(rgb ? [rgbStyle(rgb)] : []),
      ]
      const time = `<small>${escapeHtmlAttribute(`${labels.time(start)} - ${labels.time(end)}`)}</small>`
      const more =
        detail && (height < TWO_LINES || height >= THREE_LINES) ? `<small>${escapeHtmlAttribute(detail)}</small>` : ''
      return `<div class="item ${look} ${height < TWO_LINES ? 'low' : ''}" style="${place.join(';')}"><b>${escapeHtmlAttribute(name)}</b>${time}${more}</div>`
    })
    return `<div class="day">${lines}${printed.join('')}</div>`
  }

  const legend = types.map(
    ({ name, color }) => `<li><i style="${rgbStyle(blockTypeRgb(color))}"></i>${escapeHtmlAttribute(name)}</li>`,
  )
  const gutter = hours
    .slice(0, -1)
    .map((hour) => `<span style="top:${topOf(hour * 60)}px">${escapeHtmlAttribute(labels.hour(hour))}</span>`)
  return `<!DOCTYPE html>
<html lang="en" dir="${input.direction}">
<head>
<meta charset="UTF-8">
<title>${escapeHtmlAttribute(title)}</title>
<style>${input.fontFace}${STYLE}
</style>
</head>
<body>
<header><h1>${escapeHtmlAttribute(title)}</h1><ul>${legend.join('')}</ul></header>
<div class="week" style="--days:${dates.length}">
<span></span>${dates.map((date) => `<h2>${escapeHtmlAttribute(labels.day(date))}</h2>`).join('')}
<div class="hours">${gutter.join('')}</div>
${dates.map(column).join('\n')}
</div>
</body>
</html>
`
}

export const plannerPrintBuilder = { build }
