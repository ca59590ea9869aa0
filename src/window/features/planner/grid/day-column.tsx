import { memo, useMemo, type CSSProperties } from 'react'
import { blockKey, minutesToPixels, occurrenceKey, taskKey } from '../planner-view.ts'
import type { PlannerDayView } from '../state/use-planner.ts'
import { BlockItem, EventItem, Ghost, OccurrenceItem, StandIn, TaskItem } from './grid-items.tsx'
import { layoutLanes, type Lane, type LaneItem } from './layout-lanes.ts'
import { useGridParts, usePlannerScreen } from './planner-context.ts'
import styles from './grid.module.css'

const GHOST = 'ghost'
const PLACEHOLDER = 'placeholder'
const eventKeyOf = (eventKey: string) => `ev:${eventKey}`

const laneItem = (key: string, { start, end }: { start: number; end: number }): LaneItem => ({ key, start, end })

function laneItemsOf({ date, day, occurrences, events, tasks }: PlannerDayView): LaneItem[] {
  return [
    ...tasks.timed.map((entry) => laneItem(taskKey(entry.info), entry)),
    ...day.blocks.map((block) => laneItem(blockKey(date, block), block)),
    ...occurrences.map((occurrence) => laneItem(occurrenceKey(occurrence), occurrence)),
    ...events.map((item) => laneItem(eventKeyOf(item.event.eventKey), item)),
  ]
}

interface DayColumnProps {
  view: PlannerDayView
  /** The current minute; null on other days. */
  now: number | null
}

/** One day of the grid. A drag renders only the columns that it touches. */
export const DayColumn = memo(function DayColumn({ view, now }: DayColumnProps) {
  const { settings, actions, drag } = useGridParts()
  const { date } = view
  const ghost = usePlannerScreen((state) => (state.ghost?.date === date ? state.ghost : null))
  // What is dragged is shown by the ghost alone, wherever that is.
  const ownItems = useMemo(() => laneItemsOf(view), [view])
  const draggedKey = usePlannerScreen(({ ghost: dragged }) =>
    ownItems.some(({ key }) => key === dragged?.sourceKey) ? dragged?.sourceKey : undefined,
  )
  const placeholder = usePlannerScreen((state) => (state.placeholder?.date === date ? state.placeholder : null))
  const { workStart, workEnd } = settings

  const items = ownItems.filter(({ key }) => key !== draggedKey)
  if (ghost) items.push(laneItem(GHOST, ghost))
  if (placeholder) items.push(laneItem(PLACEHOLDER, placeholder))
  const lanes = layoutLanes(items)
  /** Renders nothing for what is dragged. */
  const inLane = <Result,>(key: string, render: (lane: Lane) => Result) => {
    const lane = lanes.get(key)
    return lane && render(lane)
  }
  const { path, blocks } = view.day

  return (
    <div
      className={styles.day}
      data-today={now !== null || undefined}
      style={{ '--work-from': workStart, '--work-to': workEnd } as CSSProperties}
      ref={(column) => actions.takeColumn(date, column)}
      onDragEnter={(event) => drag.dragOver(event, date)}
      onDragOver={(event) => drag.dragOver(event, date)}
      onDragLeave={drag.dragLeave}
      onDrop={drag.drop}
    >
      {view.events.map((item) => {
        const key = eventKeyOf(item.event.eventKey)
        return inLane(key, (lane) => <EventItem key={key} event={item} {...lane} />)
      })}
      {path !== null &&
        blocks.map((block) => {
          const key = blockKey(date, block)
          return inLane(key, (lane) => <BlockItem key={key} date={date} path={path} block={block} {...lane} />)
        })}
      {view.occurrences.map((occurrence) => {
        const key = occurrenceKey(occurrence)
        return inLane(key, (lane) => <OccurrenceItem key={key} occurrence={occurrence} {...lane} />)
      })}
      {view.tasks.timed.map((entry) => {
        const key = taskKey(entry.info)
        return inLane(key, (lane) => <TaskItem key={key} entry={entry} {...lane} />)
      })}
      {ghost && inLane(GHOST, (lane) => <Ghost ghost={ghost} lane={lane} />)}
      {placeholder &&
        inLane(PLACEHOLDER, (lane) => (
          <StandIn range={placeholder} lane={lane} title="(No title)" look={styles.placeholder!} />
        ))}
      {now !== null && <i className={styles.now} style={{ top: minutesToPixels(now) }} />}
    </div>
  )
})
