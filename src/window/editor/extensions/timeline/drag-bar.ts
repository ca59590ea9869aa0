import { DAY_MS } from '#shared/paths/index.ts'
import { consume } from '../links-and-menus/pointer.ts'
import { datesOf, pullBar, rangeLabel, type Bar, type DateRange } from './timeline-dates.ts'

function datePreview(): { element: HTMLElement; show(dates: { start: Date; end: Date }, event: MouseEvent): void } {
  const element = document.createElement('div')
  element.className = 'cm-timeline-date-preview'
  const dates = document.createElement('div')
  dates.className = 'cm-timeline-date-preview-dates'
  const duration = document.createElement('div')
  duration.className = 'cm-timeline-date-preview-duration'
  element.append(dates, duration)
  return {
    element,
    show({ start, end }, { clientX, clientY }) {
      dates.textContent = rangeLabel(start, end)
      const days = Math.round((+end - +start) / DAY_MS) + 1
      duration.textContent = days === 1 ? '1 day' : `${days} days`
      element.style.left = `${clientX}px`
      element.style.top = `${clientY - 50}px`
    },
  }
}

/** Pulls one end of a bar until the button is released. */
export function dragBar(
  pressed: MouseEvent,
  range: DateRange,
  gone: AbortSignal,
  finish: (lineIndex: number, start: Date, end: Date) => void,
): void {
  const handle = pressed.target instanceof Element ? pressed.target.closest<HTMLElement>('.cm-timeline-handle') : null
  const bar = handle?.closest<HTMLElement>('.cm-timeline-bar')
  if (!handle || !bar?.parentElement) return
  consume(pressed)
  const edge = handle.dataset.edge as 'left' | 'right'
  const rowWidth = bar.parentElement.offsetWidth
  const before: Bar = { left: parseFloat(bar.style.left), width: parseFloat(bar.style.width) }
  let current = before
  const preview = datePreview()
  const { style } = document.body
  const { cursor, userSelect } = style
  bar.classList.add('cm-timeline-bar-dragging')
  Object.assign(style, { cursor: edge === 'left' ? 'w-resize' : 'e-resize', userSelect: 'none' })
  document.body.append(preview.element)

  const drag = new AbortController()
  const { signal } = drag
  const end = () => {
    drag.abort()
    bar.classList.remove('cm-timeline-bar-dragging')
    Object.assign(style, { cursor, userSelect })
    preview.element.remove()
  }
  const move = (event: MouseEvent) => {
    current = pullBar(before, edge, ((event.clientX - pressed.clientX) / rowWidth) * 100)
    Object.assign(bar.style, { left: `${current.left}%`, width: `${current.width}%` })
    preview.show(datesOf(current, range), event)
  }
  const release = () => {
    end()
    const dates = datesOf(current, range)
    finish(Number(bar.dataset.lineIndex), dates.start, dates.end)
  }
  preview.show(datesOf(current, range), pressed)
  document.addEventListener('mousemove', move, { signal })
  document.addEventListener('mouseup', release, { signal })
  gone.addEventListener('abort', end, { signal })
}
