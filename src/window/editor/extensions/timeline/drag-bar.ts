import { DAY_MS } from '#shared/paths/index.ts'
import { followPointer } from '#core/ui/parts/follow-pointer.ts'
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

/** Drags one end of a bar until the user releases the button. Escape restores the bar. */
export function dragBar(
  pressed: PointerEvent,
  range: DateRange,
  finish: (lineIndex: number, start: Date, end: Date) => void,
): void {
  const handle = pressed.currentTarget as HTMLElement
  const bar = handle.parentElement!
  const rowWidth = bar.parentElement!.offsetWidth
  const before: Bar = { left: parseFloat(bar.style.left), width: parseFloat(bar.style.width) }
  let current = before
  const preview = datePreview()
  const show = ({ left, width }: Bar) => Object.assign(bar.style, { left: `${left}%`, width: `${width}%` })
  const move = (event: PointerEvent) => {
    current = pullBar(
      before,
      handle.dataset.edge as 'left' | 'right',
      ((event.clientX - pressed.clientX) / rowWidth) * 100,
    )
    show(current)
    preview.show(datesOf(current, range), event)
  }
  bar.classList.add('cm-timeline-bar-dragging')
  preview.show(datesOf(current, range), pressed)
  document.body.append(preview.element)
  followPointer(pressed, move, (how) => {
    bar.classList.remove('cm-timeline-bar-dragging')
    preview.element.remove()
    if (how !== 'released' || current === before) return show(before)
    const dates = datesOf(current, range)
    finish(Number(bar.dataset.lineIndex), dates.start, dates.end)
  })
}
