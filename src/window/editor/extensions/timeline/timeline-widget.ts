import { WidgetType, type EditorView } from '@codemirror/view'
import { parseLocalDate, todayDateString } from '#shared/paths/index.ts'
import { DAY_MS } from '#shared/paths/index.ts'
import { dragBar } from './drag-bar.ts'
import { exportTimeline } from './export-timeline.ts'
import {
  findTimelineBlocks,
  parseTimelineLine,
  withItemDates,
  type TimelineBlock,
  type TimelineItem,
} from './timeline-blocks.ts'
import {
  addDays,
  barOf,
  formatTimelineDateLabel,
  rangeLabel,
  timelineDateRange,
  type DateRange,
} from './timeline-dates.ts'
import { setTimelineEditing, setTimelineZoom, timelineBlockId } from './timeline-state.ts'
import './timeline.css'

/** The chart's width in relation to the visible part, and the number of days between two dates in its header. */
export const TIMELINE_ZOOM_LEVELS = [
  { label: 'Fit', scale: 1, daysPerMarker: 0 },
  { label: 'Week', scale: 2, daysPerMarker: 1 },
  { label: 'Month', scale: 4, daysPerMarker: 7 },
  { label: 'Quarter', scale: 8, daysPerMarker: 14 },
] as const

/** A mistyped year could span centuries, so the number of dates is limited. */
const MOST_MARKERS = 1000

function element(className: string, text = '', tag = 'div'): HTMLElement {
  const made = document.createElement(tag)
  made.className = className
  made.textContent = text
  return made
}

function button(className: string, text: string, title: string, press: () => void): HTMLButtonElement {
  const made = element(className, text, 'button') as HTMLButtonElement
  made.type = 'button'
  if (title) made.title = title
  made.addEventListener('click', press)
  return made
}

const percent = (value: number) => `${value}%`

function at(place: number, made: HTMLElement): HTMLElement {
  made.style.left = percent(place)
  return made
}

function drawBar(item: TimelineItem, range: DateRange): HTMLElement {
  const row = element('cm-timeline-row')
  const bar = element('cm-timeline-bar')
  const { left, width } = barOf(item, range)
  Object.assign(bar.style, { left: percent(left), width: percent(width), background: item.color })
  bar.dataset.lineIndex = String(item.lineIndex)
  bar.title = `${item.description}\n${rangeLabel(item.start, item.end)}`
  const handle = (edge: string) => {
    const made = element(`cm-timeline-handle cm-timeline-handle-${edge}`)
    made.dataset.edge = edge
    return made
  }
  bar.append(handle('left'), element('cm-timeline-label', item.description), handle('right'))
  row.append(bar)
  return row
}

function drawContent(items: readonly TimelineItem[], range: DateRange, zoomLevel: number): HTMLElement {
  const { scale, daysPerMarker } = TIMELINE_ZOOM_LEVELS[zoomLevel]!
  const { min, days } = range
  const content = element('cm-timeline-content')
  content.style.width = percent(scale * 100)
  const header = element('cm-timeline-header')
  const grid = element('cm-timeline-grid')
  const step = Math.max(1, daysPerMarker || Math.floor(days / 7), Math.ceil(days / MOST_MARKERS))
  for (let offset = 0; offset < days; offset += step) {
    const place = (offset / days) * 100
    header.append(at(place, element('cm-timeline-date-marker', formatTimelineDateLabel(addDays(min, offset)))))
    grid.append(at(place, element('cm-timeline-grid-line')))
  }
  content.append(header, grid)

  const today = (+parseLocalDate(todayDateString()) - +min) / DAY_MS
  if (today >= 0 && today <= days) {
    const marker = element('cm-timeline-today')
    marker.append(element('cm-timeline-today-label', 'Today'))
    content.append(at((today / days) * 100, marker))
  }
  const rows = element('cm-timeline-items')
  rows.append(...items.map((item) => drawBar(item, range)))
  content.append(rows)
  return content
}

const OWN_PRESSES = '.cm-timeline-handle, .cm-timeline-zoom-btn, .cm-timeline-export-btn, .cm-timeline-edit-btn'

const itemKey = ({ description, start, end, color, lineIndex }: TimelineItem) =>
  [description, +start, +end, color, lineIndex].join('|')

/** Shows a timeline as a chart in place of its text. */
export class TimelineWidget extends WidgetType {
  readonly items: readonly TimelineItem[]
  readonly blockId: string
  readonly zoomLevel: number

  constructor(block: TimelineBlock, zoomLevel: number) {
    super()
    this.items = block.items
    this.blockId = timelineBlockId(block)
    this.zoomLevel = zoomLevel
  }

  override eq(other: TimelineWidget) {
    return (
      other.zoomLevel === this.zoomLevel &&
      other.blockId === this.blockId &&
      other.items.length === this.items.length &&
      other.items.every((item, index) => itemKey(item) === itemKey(this.items[index]!))
    )
  }

  override get estimatedHeight() {
    return Math.max(80, 36 * this.items.length + 70)
  }

  override toDOM(view: EditorView) {
    const { items, blockId, zoomLevel } = this
    const container = element('cm-timeline-container')
    container.dataset.blockId = blockId
    const edit = () => view.dispatch({ effects: setTimelineEditing.of({ blockId, editing: true }) })
    if (!items.length) {
      const empty = element('cm-timeline-empty')
      empty.append(
        element('cm-timeline-empty-text', 'No timeline items'),
        element('cm-timeline-empty-hint', 'Add items: Description | Start | End | Color'),
        button('cm-timeline-edit-btn cm-timeline-edit-btn-empty', '✎ Edit', '', edit),
      )
      container.append(empty)
      return container
    }

    const range = timelineDateRange(items)
    const zoom = (text: string, title: string, by: number) => {
      const level = zoomLevel + by
      const press = () => view.dispatch({ effects: setTimelineZoom.of({ blockId, zoomLevel: level }) })
      const made = button('cm-timeline-zoom-btn', text, title, press)
      made.disabled = !TIMELINE_ZOOM_LEVELS[level]
      return made
    }
    const zoomControls = element('cm-timeline-zoom-controls')
    zoomControls.dataset.repeats = ''
    zoomControls.append(
      zoom('−', 'Zoom out', -1),
      element('cm-timeline-zoom-label', TIMELINE_ZOOM_LEVELS[zoomLevel]!.label, 'span'),
      zoom('+', 'Zoom in', 1),
    )
    const controls = element('cm-timeline-controls-wrapper')
    controls.append(
      zoomControls,
      button('cm-timeline-export-btn', '↓', 'Export as image', () => void exportTimeline(container)),
      button('cm-timeline-edit-btn', '✎', 'Edit timeline', edit),
    )
    const toolbar = element('cm-timeline-toolbar')
    toolbar.append(element('cm-timeline-date-range', rangeLabel(range.min, range.max)), controls)

    const content = drawContent(items, range, zoomLevel)
    const scroller = element('cm-timeline-scroll-wrapper')
    scroller.append(content)
    container.append(toolbar, scroller)

    for (const handle of content.querySelectorAll<HTMLElement>('.cm-timeline-handle'))
      handle.addEventListener('pointerdown', (event) => {
        if (event.button !== 0 || view.state.readOnly) return
        dragBar(event, range, (lineIndex, start, end) => this.updateItemDates(view, lineIndex, start, end))
      })
    return container
  }

  override ignoreEvent(event: Event) {
    return event.type === 'mousedown' && event.target instanceof Element && event.target.closest(OWN_PRESSES) !== null
  }

  /** Writes the new dates into the line of an item. */
  updateItemDates(view: EditorView, lineIndex: number, start: Date, end: Date): void {
    const { doc, readOnly } = view.state
    if (readOnly) return
    const block = findTimelineBlocks(doc).find((one) => timelineBlockId(one) === this.blockId)
    if (!block) return console.warn('[Timeline] Could not find block for update')
    const { from, to, text } = doc.line(block.lineNumber + 1 + lineIndex)
    if (to > block.to || !parseTimelineLine(text, lineIndex)) return
    view.dispatch({ changes: { from, to, insert: withItemDates(text, start, end) }, userEvent: 'input' })
  }
}

export class TimelineDoneButtonWidget extends WidgetType {
  readonly blockId: string

  constructor(blockId: string) {
    super()
    this.blockId = blockId
  }

  override eq(other: TimelineDoneButtonWidget) {
    return other.blockId === this.blockId
  }

  override toDOM(view: EditorView) {
    const { blockId } = this
    return button('cm-timeline-done-btn', '✓ Done editing', '', () => {
      // The cursor goes behind the chart, which would hide a cursor in its own text.
      const block = findTimelineBlocks(view.state.doc).find((one) => timelineBlockId(one) === blockId)
      view.dispatch({
        effects: setTimelineEditing.of({ blockId, editing: false }),
        selection: block && { anchor: block.to },
      })
      view.focus()
    })
  }
}
