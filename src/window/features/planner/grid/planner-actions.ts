import {
  occurrenceOf,
  plannerController,
  type CalendarItem,
  type PlannerPlan,
  type SeriesOccurrence,
  type TimeBlock,
} from '#core/planner/index.ts'
import { isBoardCard, openTaskSource, type TaskInfo } from '#core/tasks/index.ts'
import type { Spot } from '#core/ui/parts/place.ts'
import type { CreateTarget, PlannerCardRetarget, PlannerCardTarget, TypedItem } from '../cards/card-target.ts'
import { clampPlannerValue, minutesToPixels, PLANNER_HOUR_HEIGHT } from '../planner-view.ts'
import { createPlannerScreen } from '../state/planner-screen.ts'

import type { PlannerState } from '../state/use-planner.ts'

/** Where a card stands whose day is not shown. */
const ELSEWHERE: Spot = { top: 100, left: 100, right: 100, bottom: 100 }

/** New items that could not be saved, until a card shows them again. The planner may be gone by then. */
const refusedItems: TypedItem[] = []

/** Finds the item of a card in what was just read. */
function findTarget(
  retarget: PlannerCardRetarget,
  { days, series, seriesPath }: PlannerPlan,
  anchor: Spot,
): PlannerCardTarget | null {
  if (!retarget) return null
  if (retarget.kind === 'block') {
    const { date, start, title } = retarget
    const day = days.find((one) => one.date === date)
    // A tag that names no type was part of the title.
    const block = day?.blocks.find(
      (one) => one.start === start && (one.title === title || `${one.title} #${one.tag}` === title),
    )
    return day?.path && block ? { kind: 'block', date, path: day.path, block, anchor } : null
  }
  const { seriesId, date, seriesOnly } = retarget
  const found = series.find(({ id }) => id === seriesId)
  if (!found || seriesPath === null) return null
  const occurrence = seriesOnly ? occurrenceOf(found, date) : plannerController.occurrences([found], [date])[0]
  if (!occurrence) return null
  return { kind: 'occurrence', occurrence, series: found, seriesPath, anchor, ...(seriesOnly && { seriesOnly }) }
}

/** What the parts of one planner do together. It stays the same while the planner is on screen. */
export function createPlannerActions() {
  const screen = createPlannerScreen()
  let rendered: PlannerState
  const latest = () => rendered
  const elements = {
    planner: null as HTMLElement | null,
    /** What scrolls, with the sticky head inside. */
    scroll: null as HTMLElement | null,
    head: null as HTMLElement | null,
    columns: new Map<string, HTMLElement>(),
  }

  /** Beside the right bar instead of over it. */
  function besidePlanner(anchor: Spot): Spot {
    if (latest().surface !== 'right_bar' || !elements.planner) return anchor
    // Measured rectangles can't be spread.
    const { top, right, bottom } = anchor
    return { top, right, bottom, left: Math.min(anchor.left, elements.planner.getBoundingClientRect().left) }
  }

  function openCard(card: PlannerCardTarget): void {
    const cardNumber = screen.getState().cardNumber + 1
    screen.setState({ card: { ...card, anchor: besidePlanner(card.anchor) }, cardNumber, dayPanel: null })
  }

  const closeCard = () => screen.setState({ card: null, placeholder: null })

  function openSeries(occurrence: SeriesOccurrence, anchor: Spot, isWhole = false): void {
    const { series, seriesPath } = latest().plan
    const found = series.find(({ id }) => id === occurrence.seriesId)
    if (!found || seriesPath === null) return
    if (!isWhole) plannerController.blockOpened()
    openCard({
      kind: 'occurrence',
      occurrence,
      series: found,
      seriesPath,
      anchor,
      ...(isWhole && { seriesOnly: true }),
    })
  }

  function openCreateCard(target: Omit<CreateTarget, 'kind' | 'anchor'> & { anchor?: Spot }): void {
    const { date, start, end, noTime } = target
    const column = elements.columns.get(date)?.getBoundingClientRect()
    const range = column && {
      left: column.left,
      right: column.right,
      top: column.top + minutesToPixels(start),
      bottom: column.top + minutesToPixels(end),
    }
    screen.setState({ placeholder: noTime ? null : { date, start, end } })
    const typed = refusedItems.shift()
    openCard({ ...target, typed, kind: 'create', anchor: target.anchor ?? range ?? ELSEWHERE })
  }

  return {
    screen,
    elements,
    /** The planner as it was last rendered. */
    latest,
    takePlanner: (planner: PlannerState): void => void (rendered = planner),
    takeElement: (name: 'planner' | 'scroll' | 'head', element: HTMLElement | null): void =>
      void (elements[name] = element),
    takeColumn(date: string, column: HTMLElement | null): void {
      if (column) elements.columns.set(date, column)
      else elements.columns.delete(date)
    },
    closeCard,

    openCreateCard,

    /** Shows what could not be saved, at once if no other card is open. */
    reopenCreateCard(target: CreateTarget): void {
      refusedItems.push(target.typed!)
      if (elements.planner && !screen.getState().card) openCreateCard(target)
    },

    openBlock(date: string, path: string, block: TimeBlock, anchor: Spot): void {
      plannerController.blockOpened()
      openCard({ kind: 'block', date, path, block, anchor })
    },

    openOccurrence: (occurrence: SeriesOccurrence, anchor: Spot): void => openSeries(occurrence, anchor),

    /** From the card of one of its days. */
    editSeries(seriesId: string, date: string): void {
      const { card } = screen.getState()
      const found = latest().plan.series.find(({ id }) => id === seriesId)
      if (card && found) openSeries(occurrenceOf(found, date), card.anchor, true)
    },

    openEvent: (event: CalendarItem, anchor: Spot): void => openCard({ kind: 'event', event, anchor }),

    openTask({ task }: TaskInfo): void {
      closeCard()
      if (isBoardCard(task)) return openTaskSource(task)
      screen.setState({ taskId: task.id, dayPanel: null, carriedAt: null })
    },

    openDay(date: string): void {
      plannerController.dayOpened()
      closeCard()
      screen.setState({ dayPanel: date })
    },

    openSettings(focus: 'types' | null = null): void {
      closeCard()
      screen.setState({ settings: { focus } })
    },

    /** After a change in a card, which then shows the item as it stands in the note. */
    async cardChanged(cardNumber: number, retarget: PlannerCardRetarget): Promise<PlannerCardTarget | null> {
      /** Another one may have been opened meanwhile, and this one closed. */
      const isLatest = () => screen.getState().cardNumber === cardNumber
      // A card that stays until the notes are read again would take the focus from what it has opened.
      if (retarget === null && isLatest()) screen.setState({ card: null })
      const shown = () => (isLatest() ? screen.getState().card : null)
      const plan = await latest().reload()
      const target = findTarget(retarget, plan, shown()?.anchor ?? ELSEWHERE)
      if (isLatest()) screen.setState({ placeholder: null, card: shown() && target })
      return target
    },

    /** Puts a time a third of the way down. */
    scrollToMinute(minute: number): void {
      const { scroll, head } = elements
      if (!scroll) return
      const visible = scroll.clientHeight - (head?.offsetHeight ?? 0)
      const top = (clampPlannerValue(minute, 0, 1440) / 60) * PLANNER_HOUR_HEIGHT
      scroll.scrollTop = Math.max(0, top - visible / 3)
    },
  }
}

export type PlannerActions = ReturnType<typeof createPlannerActions>
