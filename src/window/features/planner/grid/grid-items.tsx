import { Calendar, Check, Paperclip, Repeat, Video } from 'lucide-react'
import { memo, type CSSProperties, type MouseEvent, type ReactNode } from 'react'
import {
  blockTypeRgb,
  formatPlannerRange,
  resolveBlockType,
  type CalendarItem,
  type SeriesOccurrence,
  type TimeBlock,
} from '#core/planner/index.ts'
import { isBoardCard, type TimedTask } from '#core/tasks/index.ts'
import { Icon } from '#core/ui/index.ts'
import type { Spot } from '#core/ui/parts/place.ts'
import { PlannerItemRow } from '../day-panel/planner-item-row.tsx'
import { PlannerTaskCheckbox } from '../day-panel/planner-task-checkbox.tsx'
import { blockKey, blockSize, isDoneTask, minutesToPixels, occurrenceKey, rectOf, taskKey } from '../planner-view.ts'
import type { PressedItem } from './grid-drag.ts'
import type { Lane } from './layout-lanes.ts'
import type { PlannerGhost } from './planner-drag.ts'
import { useGridParts } from './planner-context.ts'
import styles from './grid.module.css'

const SMALLEST_ITEM = 18
const GAP = 2
/** From this length on, a block has room for the name of its type. */
const LONG_BLOCK = 120

const classes = (...names: (string | false | null | undefined)[]) => names.filter(Boolean).join(' ')

interface Range {
  start: number
  end: number
}

const SIZES = {
  normal: '',
  compact: styles.compact,
  short: styles.short,
  tiny: `${styles.short} ${styles.tiny}`,
}
const sizeOf = ({ start, end }: Range) => SIZES[blockSize(end - start)]

function looksOf({ start, end }: Range, { lane, lanes }: Lane, rgb?: string): CSSProperties {
  return {
    top: minutesToPixels(start),
    height: Math.max(SMALLEST_ITEM, minutesToPixels(end - start) - GAP),
    insetInlineStart: `calc(${(lane / lanes) * 100}% + ${GAP}px)`,
    width: `calc(${100 / lanes}% - ${2 * GAP}px)`,
    ...(rgb && { '--kind': `rgb(${rgb})` }),
  } as CSSProperties
}

interface GridItemProps {
  range: Range
  lane: Lane
  rgb?: string
  look?: string | false
  label: string
  tip: string
  /** Without it the item can't be dragged. */
  press?: PressedItem
  canResize?: boolean
  onOpen(rect: Spot): void
  children: ReactNode
}

/** The button lies behind the text, so that the text may hold a checkbox. */
function GridItem({ range, lane, rgb, look, label, tip, press, canResize, onOpen, children }: GridItemProps) {
  const { drag } = useGridParts()
  // The pointer's clicks are told from drags when it is released.
  const open = (event: MouseEvent<HTMLElement>) => {
    if (!press || event.detail === 0) onOpen(rectOf(event.currentTarget.parentElement!))
  }
  return (
    <div
      className={classes(styles.block, sizeOf(range), look)}
      style={looksOf(range, lane, rgb)}
      onPointerDown={(event) => (press ? drag.pressItem(event, press, 'move') : event.stopPropagation())}
    >
      <button type="button" className={styles.cover} data-place aria-label={label} data-tip={tip} onClick={open} />
      {children}
      {canResize && press && (
        <i className={styles.stretch} onPointerDown={(event) => drag.pressItem(event, press, 'resize')} />
      )}
    </div>
  )
}

/** All are plain values or belong to the item, so that its neighbours' changes don't render it. */
type ItemProps = Lane

export const EventItem = memo(function EventItem({ event: item, lane, lanes }: ItemProps & { event: CalendarItem }) {
  const { settings, actions } = useGridParts()
  const { timeFormat } = settings
  const { title, conferenceUrl } = item.event
  const text = `${title}, ${formatPlannerRange(item.start, item.end, timeFormat)}`
  return (
    <GridItem
      range={item}
      lane={{ lane, lanes }}
      look={styles.event}
      label={text}
      tip={text}
      onOpen={(rect) => actions.openEvent(item, rect)}
    >
      <PlannerItemRow
        icon={<Icon of={conferenceUrl ? Video : Calendar} />}
        title={title}
        start={item.start}
        end={item.end}
        timeFormat={timeFormat}
      />
    </GridItem>
  )
})

export const BlockItem = memo(function BlockItem({
  date,
  path,
  block,
  lane,
  lanes,
}: ItemProps & { date: string; path: string; block: TimeBlock }) {
  const { settings, linkOf, actions } = useGridParts()
  const { timeFormat, types } = settings
  const { start, end, done, attachments } = block
  const { type, title } = resolveBlockType(block.title, block.tag, types)
  const rgb = type ? blockTypeRgb(type.color) : undefined
  const link = linkOf(block)
  const text = `${title}, ${formatPlannerRange(start, end, timeFormat)}`
  const source = link ? (link.missing ? ', no longer on Google Calendar' : ', from Google Calendar') : ''
  return (
    <GridItem
      range={block}
      lane={{ lane, lanes }}
      rgb={rgb}
      look={classes(done && styles.done, link && styles.linked, link?.missing && styles.gone)}
      label={`${text}${type ? `, ${type.name}` : ''}${done ? ', done' : ''}`}
      tip={text + source}
      press={{
        start,
        end,
        isLocked: link !== null,
        item: { kind: 'block', path, block },
        look: { sourceKey: blockKey(date, block), title, rgb },
      }}
      canResize={!link}
      onOpen={(rect) => actions.openBlock(date, path, block, rect)}
    >
      <PlannerItemRow
        icon={done && <Icon of={Check} />}
        corner={link ? <Icon of={Calendar} /> : block.fields.series && <Icon of={Repeat} />}
        title={title}
        start={start}
        end={end}
        timeFormat={timeFormat}
        detail={end - start >= LONG_BLOCK ? type?.name : undefined}
      />
      {attachments.length > 0 && (
        <small className={styles.attached} aria-label={`${attachments.length} attached`} role="img">
          <Icon of={Paperclip} />
          {attachments.length}
        </small>
      )}
    </GridItem>
  )
})

export const OccurrenceItem = memo(function OccurrenceItem({
  occurrence,
  lane,
  lanes,
}: ItemProps & { occurrence: SeriesOccurrence }) {
  const { settings, actions } = useGridParts()
  const { timeFormat, types } = settings
  const { start, end } = occurrence
  const { type, title } = resolveBlockType(occurrence.title, occurrence.tag, types)
  const rgb = type ? blockTypeRgb(type.color) : undefined
  const text = `${title}, ${formatPlannerRange(start, end, timeFormat)}`
  return (
    <GridItem
      range={occurrence}
      lane={{ lane, lanes }}
      rgb={rgb}
      label={`${text}, repeats${type ? `, ${type.name}` : ''}`}
      tip={text}
      press={{
        start,
        end,
        isLocked: false,
        item: { kind: 'occurrence', occurrence },
        look: { sourceKey: occurrenceKey(occurrence), title, rgb },
      }}
      canResize
      onOpen={(rect) => actions.openOccurrence(occurrence, rect)}
    >
      <PlannerItemRow
        corner={<Icon of={Repeat} />}
        title={title}
        start={start}
        end={end}
        timeFormat={timeFormat}
        detail={end - start >= LONG_BLOCK ? type?.name : undefined}
      />
    </GridItem>
  )
})

export const TaskItem = memo(function TaskItem({ entry, lane, lanes }: ItemProps & { entry: TimedTask }) {
  const { settings, actions } = useGridParts()
  const { timeFormat } = settings
  const { info, start, end } = entry
  const isDone = isDoneTask(info)
  // Its day and time change only on its board.
  const isCard = isBoardCard(info.task)
  const text = `${info.title}, ${formatPlannerRange(start, end, timeFormat)}`
  return (
    <GridItem
      range={entry}
      lane={{ lane, lanes }}
      look={classes(styles.task, isDone && styles.done, info.overdue && styles.overdue)}
      label={`Task: ${text}${isDone ? ', done' : ''}`}
      tip={text}
      press={{
        start,
        end,
        isLocked: isCard,
        item: { kind: 'task', entry },
        look: { sourceKey: taskKey(info), title: info.title, isTask: true },
      }}
      canResize={!isCard}
      onOpen={() => actions.openTask(info)}
    >
      <PlannerItemRow
        icon={<PlannerTaskCheckbox info={info} />}
        corner={info.fields.recurrence && <Icon of={Repeat} />}
        title={info.title}
        start={start}
        end={end}
        timeFormat={timeFormat}
        titleOnlyWhenShort
      />
    </GridItem>
  )
})

interface StandInProps {
  range: Range
  lane: Lane
  title: string
  look: string
  rgb?: string
}

/** For what isn't there yet: the landing place of a drag, and the range of an open create card. */
export function StandIn({ range, lane, title, look, rgb }: StandInProps) {
  const { timeFormat } = useGridParts().settings
  return (
    <div className={classes(styles.block, sizeOf(range), look)} style={looksOf(range, lane, rgb)} aria-hidden>
      <PlannerItemRow title={title} start={range.start} end={range.end} timeFormat={timeFormat} />
    </div>
  )
}

export const Ghost = ({ ghost, lane }: { ghost: PlannerGhost; lane: Lane }) => (
  <StandIn
    range={ghost}
    lane={lane}
    title={ghost.title || 'New block'}
    look={classes(styles.ghost, ghost.isTask && styles.task)}
    rgb={ghost.rgb}
  />
)
