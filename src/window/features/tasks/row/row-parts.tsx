import { Hourglass, Repeat } from 'lucide-react'
import { Fragment, type CSSProperties, type MouseEvent, type ReactNode } from 'react'
import { namesakeFolder } from '#core/notes/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { formatPlannerRange, formatPlannerTime, usePlannerTimeFormat } from '#core/planner/index.ts'
import { isBoardCard, noteTitleFromPath, relativeDayLabel, tasksController, type TaskInfo } from '#core/tasks/index.ts'
import { Checkbox, Icon, type IconShape } from '#core/ui/index.ts'
import { changeTask } from '../pickers/change-task.ts'
import { isFinishedStatus, taskStatusKey } from '../pickers/task-choices.ts'
import { ROW_SOURCE, type RowPopup } from './row-popup.tsx'
import { StatusPip } from './task-chips.tsx'
import { endTaskDrag, startTaskDrag } from './task-drag.ts'
import styles from './task-row.module.css'

export interface RowProps {
  info: TaskInfo
  /** Opens the task from its title. */
  onTitleClick?(event: MouseEvent): void
  /** Opens the task's details, from anywhere in the row. */
  onActivate?(event: MouseEvent): void
  /** Its details are open. */
  focused?: boolean
  selected?: boolean
  /** Replaces the row's own change of the status. */
  onToggle?(info: TaskInfo, click: MouseEvent): void
  /** Called before the row moves its task to today. */
  onMoveToToday?(info: TaskInfo, click: MouseEvent): void
  /** Adds a box that selects the task. */
  onSelect?(click: MouseEvent): void
  /** Some task of the list is selected. */
  selectionActive?: boolean
  showNote?: boolean
}

export const titleOf = ({ title }: TaskInfo) => title || '(untitled task)'

const isFinishedRow = ({ info }: RowProps) => isFinishedStatus(taskStatusKey(info))

const classNames = (...names: (string | false | undefined)[]) => names.filter(Boolean).join(' ')

function StatusBox({ popup, ...row }: RowProps & { popup: RowPopup }) {
  const { info, onToggle } = row
  const status = taskStatusKey(info)
  const isFinished = isFinishedRow(row)
  function toggle(click: MouseEvent) {
    if (onToggle) return onToggle(info, click)
    const next = isFinished ? 'open' : 'done'
    void changeTask(info, { status: next }, ROW_SOURCE)
    tasksController.dashboardStatusCycled(status, next)
  }
  return (
    <StatusPip
      status={status}
      task={titleOf(info)}
      data-tip={`${isFinished ? 'Reopen' : 'Mark done'} (right-click for more)`}
      onClick={toggle}
      onContextMenu={popup.openAt('status')}
    />
  )
}

function SelectBox({ info, selected = false, selectionActive, onSelect }: RowProps) {
  if (!onSelect) return null
  // Cards can't be changed together, but their rings stand in line with the others.
  if (isBoardCard(info.task)) return <span className={styles.noBox} />
  return (
    <Checkbox
      className={selected || selectionActive ? styles.shown : ''}
      label={`${selected ? 'Remove from selection' : 'Add to selection'}: ${titleOf(info)}`}
      data-tip={selected ? 'Remove from selection' : 'Select task'}
      checked={selected}
      onClick={onSelect}
      onChange={() => {}}
    />
  )
}

interface RowFrameProps extends RowProps {
  popup: RowPopup
  className?: string
  style?: CSSProperties
  children: ReactNode
}

/** The row itself, with the boxes that select and finish its task. */
export function RowFrame({ popup, className, style, children, ...row }: RowFrameProps) {
  const { info, focused, selected, onActivate } = row
  const isFinished = isFinishedRow(row)
  function activate(event: MouseEvent<HTMLElement>) {
    const control = (event.target as Element).closest('button, input')
    if (!control || control.classList.contains(styles.what!)) onActivate?.(event)
  }
  return (
    <>
      <div
        className={classNames(
          'task-row',
          styles.row,
          className,
          (focused || selected) && styles.chosen,
          isFinished && styles.finished,
          onActivate && styles.active,
        )}
        style={style}
        data-task-id={info.task.id}
        draggable={!isFinished && !isBoardCard(info.task) && !isNativeMobile()}
        onDragStart={(event) => startTaskDrag(event, info)}
        onDragEnd={endTaskDrag}
        onClick={onActivate && activate}
        onContextMenu={popup.openMenu}
      >
        <SelectBox {...row} />
        <StatusBox {...row} popup={popup} />
        {children}
      </div>
      {popup.element}
    </>
  )
}

const Mark = ({ icon, label }: { icon: IconShape; label: string }) => (
  <span className={styles.mark} role="img" aria-label={label} data-tip={label}>
    <Icon of={icon} />
  </span>
)

interface RowTitleProps extends RowProps {
  /** Cuts a long title instead of breaking it into lines. */
  isCut?: boolean
  /** What stands below the title, besides the name of its note. */
  context: readonly ReactNode[]
}

export function RowTitle({ info, isCut, context, showNote, onActivate, onTitleClick }: RowTitleProps) {
  const { task, fields, blocked } = info
  const note = showNote && (
    <span className="cut" title={namesakeFolder(task.note_path) ?? undefined}>
      {noteTitleFromPath(task.note_path)}
    </span>
  )
  const parts = [note, ...context].filter(Boolean)
  return (
    <button
      type="button"
      className={styles.what}
      data-place
      title={onActivate && (isBoardCard(task) ? 'Open board' : 'Open task details')}
      disabled={!onActivate && !onTitleClick}
      onClick={onActivate ? undefined : onTitleClick}
    >
      <span className={styles.title}>
        <span className={isCut ? 'cut' : undefined} dir="auto">
          {titleOf(info)}
        </span>
        {fields.recurrence && <Mark icon={Repeat} label={`Repeats ${fields.recurrence}`} />}
        {blocked && <Mark icon={Hourglass} label="Waiting for another task" />}
      </span>
      {parts.length > 0 && (
        <span className={styles.context}>
          {parts.map((part, index) => (
            <Fragment key={index}>
              {index > 0 && ' · '}
              {part}
            </Fragment>
          ))}
        </span>
      )}
    </button>
  )
}

/** The date that somebody gave the task; the day of its daily note is none. */
export const shownDateOf = (info: TaskInfo) => ({
  date: info.fields.due ?? info.fields.scheduled,
  scheduled: !info.fields.due,
  finished: isFinishedStatus(taskStatusKey(info)),
})

/** The date as a word of the line below the title. */
export function dateText(info: TaskInfo): ReactNode {
  const { date, scheduled, finished } = shownDateOf(info)
  const text = date && relativeDayLabel(date, scheduled || finished)
  return text && <span className={info.overdue ? styles.late : undefined}>{text}</span>
}

export function useTimeText({ time, fields: { due, scheduled } }: Pick<TaskInfo, 'time' | 'fields'>): string | null {
  const format = usePlannerTimeFormat()
  if (!time) return null
  const { start, end } = time
  const hours = end === null ? formatPlannerTime(start, format) : formatPlannerRange(start, end, format)
  // The time belongs to the scheduled day, which is not shown when the task is due on another one.
  return due && scheduled && due !== scheduled ? `${relativeDayLabel(scheduled, true)} ${hours}` : hours
}

export function TodayButton(row: RowProps) {
  const { info, onMoveToToday } = row
  function move(click: MouseEvent) {
    onMoveToToday?.(info, click)
    void tasksController.moveToToday([info], ROW_SOURCE)
  }
  if (!(info.overdue || info.slipped) || isFinishedRow(row) || isBoardCard(info.task)) return null
  return (
    <button
      type="button"
      className={`button ${styles.today}`}
      aria-label={`Move ${titleOf(info)} to today`}
      data-tip="Move to today"
      onClick={move}
    >
      Today
    </button>
  )
}
