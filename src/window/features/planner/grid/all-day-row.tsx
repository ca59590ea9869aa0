import { ChevronDown, Plus } from 'lucide-react'
import type { DragEvent, MouseEvent } from 'react'
import { longDayLabel, plannerController } from '#core/planner/index.ts'
import { tasksController, type TaskInfo } from '#core/tasks/index.ts'
import { Icon, IconButton } from '#core/ui/index.ts'
import { draggedTaskOf, endTaskDrag, useStillTasks } from '#features/tasks/index.ts'
import { CARRIED_POPOVER_ID } from '../day-panel/carried-over-popover.tsx'
import { ALL_DAY_VISIBLE_ITEMS, carriedSummary, rectOf, showPlannerError } from '../planner-view.ts'
import type { PlannerState } from '../state/use-planner.ts'
import { rangeFrom } from './planner-drag.ts'
import { usePlannerParts, usePlannerScreen } from './planner-context.ts'
import { TaskChip } from './task-chip.tsx'
import styles from './head.module.css'

export interface CarriedTasks {
  tasks: readonly TaskInfo[]
  overdue: number
  earlier: number
  summary: string
  /** Today's own tasks that have no room beside them. */
  folded: readonly TaskInfo[]
}

/** Today's tasks of earlier days; none while today isn't shown. */
export function carriedTasks({ dates, today, dayOf }: PlannerState, isExpanded: boolean): CarriedTasks {
  const { allDay, carried: tasks } = dates.columns.includes(today) ? dayOf(today).tasks : { allDay: [], carried: [] }
  const overdue = tasks.filter((info) => info.overdue).length
  const earlier = tasks.length - overdue
  const folded = tasks.length > 0 && !isExpanded ? allDay.slice(ALL_DAY_VISIBLE_ITEMS) : []
  return { tasks, overdue, earlier, summary: carriedSummary(overdue, earlier), folded }
}

function CarriedButton({ carried }: { carried: CarriedTasks }) {
  const { actions } = usePlannerParts()
  const isOpen = usePlannerScreen((state) => state.carriedAt !== null)
  const { overdue, earlier, summary, folded } = carried
  const more = folded.length
  const verb = isOpen ? 'Hide' : 'Show'
  function toggle(event: MouseEvent<HTMLElement>) {
    if (isOpen) return actions.screen.setState({ carriedAt: null })
    plannerController.carriedOpened({ overdue, earlier, more })
    const anchor = rectOf(event.currentTarget)
    const { left } = event.currentTarget.parentElement!.getBoundingClientRect()
    actions.screen.setState({ carriedAt: { ...anchor, left } })
  }
  return (
    <button
      type="button"
      className={more ? styles.fold : styles.carried}
      aria-label={more ? `${more} more, ${summary}. ${verb}` : `${summary}. ${verb}`}
      aria-expanded={isOpen}
      aria-controls={isOpen ? CARRIED_POPOVER_ID : undefined}
      data-tip={`${more ? `${more} more today. ` : ''}Still open from earlier days: ${summary}`}
      onClick={toggle}
    >
      {more ? (
        <i className={`dot ${overdue ? styles.late : ''}`} />
      ) : (
        <>
          {overdue > 0 && <span className={`badge ${styles.late}`}>{overdue}</span>}
          {earlier > 0 && <span className="badge">{earlier}</span>}
        </>
      )}
      <Icon of={ChevronDown} small />
    </button>
  )
}

function AllDayCell({ date, carried }: { date: string; carried: CarriedTasks }) {
  const { planner, actions } = usePlannerParts()
  const isExpanded = usePlannerScreen((state) => state.isExpanded)
  const isTarget = usePlannerScreen((state) => state.dropDate === date)
  const { settings, isDayMode, today } = planner
  const still = useStillTasks(planner.dayOf(date).tasks.allDay, date)
  const allDay = still.rows
  const hasCarried = date === today && carried.tasks.length > 0
  const isFolded = date === today && carried.folded.length > 0
  const shown = isExpanded ? allDay : allDay.slice(0, ALL_DAY_VISIBLE_ITEMS)
  const hidden = allDay.length - shown.length

  function addTask(event: MouseEvent<HTMLElement>) {
    actions.openCreateCard({
      date,
      ...rangeFrom(settings.workStart, settings.defaultDuration),
      method: 'click',
      as: 'task',
      noTime: true,
      anchor: rectOf(event.currentTarget),
    })
  }
  function dragOver(event: DragEvent) {
    if (!draggedTaskOf(event)) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
    if (!isTarget) actions.screen.setState({ dropDate: date })
  }
  function drop(event: DragEvent) {
    const info = draggedTaskOf(event)
    if (!info) return
    event.preventDefault()
    endTaskDrag()
    actions.screen.setState({ dropDate: null })
    tasksController.schedule(info, { date, time: null }, 'all_day').catch(showPlannerError)
  }
  return (
    <div
      className={`${styles.cell} ${isTarget ? styles.target : ''}`}
      data-rows
      role={isDayMode ? 'group' : undefined}
      aria-label={isDayMode ? `Tasks, ${allDay.length + (hasCarried ? carried.tasks.length : 0)}` : undefined}
      onDragEnter={dragOver}
      onDragOver={dragOver}
      onDragLeave={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null))
          actions.screen.setState({ dropDate: null })
      }}
      onDrop={drop}
    >
      {shown.map((info) => (
        <TaskChip key={info.task.id} info={still.shown(info)} onTick={still.tick} />
      ))}
      {hidden > 0 && !isFolded && (
        <button type="button" className={styles.more} onClick={() => actions.screen.setState({ isExpanded: true })}>
          {hidden} more
        </button>
      )}
      {hasCarried && !isFolded && <CarriedButton carried={carried} />}
      <IconButton
        icon={Plus}
        small
        className={styles.add}
        label={`Add a task to ${longDayLabel(date)}`}
        data-tip="Add a task to this day"
        onClick={addTask}
      />
      {isExpanded && allDay.length > ALL_DAY_VISIBLE_ITEMS && (
        <button type="button" className={styles.more} onClick={() => actions.screen.setState({ isExpanded: false })}>
          Fewer
        </button>
      )}
      {isFolded && <CarriedButton carried={carried} />}
    </div>
  )
}

/** The tasks without a time. They can be dragged onto the grid, and tasks from there to here. */
export function AllDayRow({ carried }: { carried: CarriedTasks }) {
  const { planner } = usePlannerParts()
  const { columns } = planner.dates
  const hasTasks = columns.some((date) => {
    const { allDay, timed } = planner.dayOf(date).tasks
    return allDay.length > 0 || timed.length > 0
  })
  if (!hasTasks && !carried.tasks.length) return null
  return (
    <div className={`${styles.allDay} ${planner.isDayMode ? styles.single : ''}`}>
      {!planner.isDayMode && <span>Tasks</span>}
      {columns.map((date) => (
        <AllDayCell key={date} date={date} carried={carried} />
      ))}
    </div>
  )
}
