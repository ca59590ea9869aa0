import { Hourglass, Repeat } from 'lucide-react'
import { Fragment, useState, type CSSProperties, type MouseEvent } from 'react'
import { formatPlannerRange, formatPlannerTime, usePlannerTimeFormat } from '#core/planner/index.ts'
import { namesakeFolder } from '#core/notes/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { isBoardCard, noteTitleFromPath, relativeDayLabel, tasksController, type TaskInfo } from '#core/tasks/index.ts'
import { Checkbox, Icon, type IconShape } from '#core/ui/index.ts'
import { changeTask } from '../pickers/change-task.ts'
import { isFinishedStatus, PRIORITY_TINTS, priorityOption, taskStatusKey } from '../pickers/task-choices.ts'
import { TaskContextMenu } from '../pickers/task-context-menu.tsx'
import { TaskDatePicker } from '../pickers/task-date-picker.tsx'
import { TaskPriorityMenu, TaskStatusMenu } from '../pickers/task-menus.tsx'
import { DueChip, PriorityChip, StatusPip } from './task-chips.tsx'
import { endTaskDrag, startTaskDrag } from './task-drag.ts'
import styles from './task-row.module.css'

export interface TaskRowProps {
  info: TaskInfo
  /** Opens the task from its title. */
  onTitleClick?(event: MouseEvent): void
  /** Opens the task's details, from anywhere in the row. */
  onActivate?(event: MouseEvent): void
  /** Its details are open. */
  focused?: boolean
  selected?: boolean
  /** It has been ticked and is about to leave the list. */
  completing?: boolean
  /** Replaces the row's own change of the status. */
  onToggle?(info: TaskInfo): void
  /** Adds a box that selects the task. */
  onSelect?(): void
  /** Some task of the list is selected. */
  selectionActive?: boolean
  /** Tags, time, and buttons for priority and date; without them, date and time stand below the title. */
  showMetadata?: boolean
  showNote?: boolean
}

type Popup =
  | { kind: 'menu'; position: { x: number; y: number } }
  | { kind: 'status' | 'priority' | 'date'; anchor: HTMLElement }

const SOURCE = 'task_row'
const SHOWN_TAGS = 2

const Mark = ({ icon, label }: { icon: IconShape; label: string }) => (
  <span className={styles.mark} role="img" aria-label={label} data-tip={label}>
    <Icon of={icon} />
  </span>
)

/** The popups through which a row changes its task. */
function RowPopup({ info, popup, onClose }: { info: TaskInfo; popup: Popup; onClose(): void }) {
  const { fields } = info
  if (popup.kind === 'menu') return <TaskContextMenu info={info} position={popup.position} onClose={onClose} />
  const shared = { anchor: popup.anchor, onClose }
  if (popup.kind === 'status') {
    return (
      <TaskStatusMenu
        {...shared}
        status={taskStatusKey(info)}
        card={isBoardCard(info.task)}
        onPick={(status) => {
          void changeTask(info, { status }, SOURCE)
          tasksController.dashboardStatusSet(status)
        }}
      />
    )
  }
  if (popup.kind === 'priority') {
    return (
      <TaskPriorityMenu
        {...shared}
        priority={fields.priority}
        onPick={(priority) => {
          void changeTask(info, { priority }, SOURCE)
          tasksController.dashboardPrioritySet(priority)
        }}
      />
    )
  }
  return (
    <TaskDatePicker
      {...shared}
      atEnd
      value={fields.due ?? fields.scheduled}
      onChange={(date) => {
        void changeTask(info, fields.due || !fields.scheduled ? { due_date: date } : { scheduled: date }, SOURCE)
        tasksController.dashboardDueSet(date === null)
      }}
    />
  )
}

export function TaskRow(props: TaskRowProps) {
  const { info, onTitleClick, onActivate, onToggle, onSelect, showMetadata = true } = props
  const { focused = false, selected = false, completing = false, selectionActive = false } = props
  const { task, fields, tags, time, overdue, slipped } = info
  // Its words, dates and place change only on its board.
  const isCard = isBoardCard(task)
  const [popup, setPopup] = useState<Popup | null>(null)
  const timeFormat = usePlannerTimeFormat()

  const status = taskStatusKey(info)
  const isFinished = completing || isFinishedStatus(status)
  const title = info.title || '(untitled task)'
  // The day of its note is no date that anybody gave it.
  const date = fields.due ?? fields.scheduled
  const isScheduled = !fields.due
  const hours =
    time &&
    (time.end === null
      ? formatPlannerTime(time.start, timeFormat)
      : formatPlannerRange(time.start, time.end, timeFormat))
  // The time belongs to the day it is planned for, which may not be the one that is shown.
  const isOtherDay = fields.due && fields.scheduled && fields.due !== fields.scheduled
  const timeLabel = hours && isOtherDay ? `${relativeDayLabel(fields.scheduled!, true)} ${hours}` : hours

  function toggle() {
    if (onToggle) return onToggle(info)
    const next = isFinished ? 'open' : 'done'
    void changeTask(info, { status: next }, SOURCE)
    tasksController.dashboardStatusCycled(status, next)
  }
  const openAt = (kind: 'status' | 'priority' | 'date') => (event: MouseEvent<HTMLElement>) => {
    event.preventDefault()
    event.stopPropagation()
    const anchor = event.currentTarget
    setPopup((open) => (open?.kind === kind ? null : { kind, anchor }))
  }
  function activate(event: MouseEvent<HTMLElement>) {
    const control = (event.target as Element).closest('button, input')
    if (!control || control.classList.contains(styles.what!)) onActivate?.(event)
  }

  const context = [
    props.showNote && (
      <span className="cut" title={namesakeFolder(task.note_path) ?? undefined}>
        {noteTitleFromPath(task.note_path)}
      </span>
    ),
    (!showMetadata || isCard) && date && (
      <span className={overdue ? styles.late : undefined}>{relativeDayLabel(date, isScheduled)}</span>
    ),
    !showMetadata && timeLabel && <span>{timeLabel}</span>,
  ]
    .filter(Boolean)
    .map((part, index) => (
      <Fragment key={index}>
        {index > 0 && ' · '}
        {part}
      </Fragment>
    ))
  const className = [
    'task-row',
    styles.row,
    showMetadata ? '' : styles.compact,
    focused || selected ? styles.chosen : '',
    isFinished ? styles.finished : '',
    completing ? styles.completing : '',
    onActivate ? styles.active : '',
  ]
  const tone = showMetadata && fields.priority ? priorityOption(fields.priority).tone : null
  return (
    <>
      <div
        className={className.filter(Boolean).join(' ')}
        style={tone ? ({ '--tint': PRIORITY_TINTS[tone] } as CSSProperties) : undefined}
        data-task-id={task.id}
        draggable={!isFinished && !isCard && !isNativeMobile()}
        onDragStart={(event) => startTaskDrag(event, info)}
        onDragEnd={endTaskDrag}
        onClick={onActivate && activate}
        onContextMenu={(event) => {
          event.preventDefault()
          setPopup({ kind: 'menu', position: { x: event.clientX, y: event.clientY } })
        }}
      >
        {onSelect && isCard && <span className={styles.noBox} />}
        {onSelect && !isCard && (
          <Checkbox
            className={selected || selectionActive ? styles.shown : ''}
            label={`${selected ? 'Remove from selection' : 'Add to selection'}: ${title}`}
            data-tip={selected ? 'Remove from selection' : 'Select task'}
            checked={selected}
            onChange={onSelect}
          />
        )}
        <StatusPip
          status={completing ? 'done' : status}
          task={title}
          data-tip={`${isFinished ? 'Reopen' : 'Mark done'} (right-click for more)`}
          onClick={toggle}
          onContextMenu={openAt('status')}
        />
        <button
          type="button"
          className={styles.what}
          title={onActivate && (isCard ? 'Open board' : 'Open task details')}
          disabled={!onActivate && !onTitleClick}
          onClick={onActivate ? undefined : onTitleClick}
        >
          <span className={styles.title}>
            <span className={showMetadata ? 'cut' : undefined} dir="auto">
              {title}
            </span>
            {fields.recurrence && <Mark icon={Repeat} label={`Repeats ${fields.recurrence}`} />}
            {info.blocked && <Mark icon={Hourglass} label="Waiting for another task" />}
          </span>
          {context.length > 0 && <span className={styles.context}>{context}</span>}
        </button>
        {showMetadata && tags.length > 0 && (
          <span
            className={styles.tags}
            data-tip={tags.length > SHOWN_TAGS ? tags.map((tag) => `#${tag}`).join(' ') : undefined}
          >
            {tags.slice(0, SHOWN_TAGS).map((tag) => `#${tag} `)}
            {tags.length > SHOWN_TAGS && `+${tags.length - SHOWN_TAGS}`}
          </span>
        )}
        {(overdue || slipped) && !isFinished && !isCard && (
          <button
            type="button"
            className={`button ${styles.today}`}
            aria-label={`Move ${title} to today`}
            data-tip="Move to today"
            onClick={() => void tasksController.moveToToday([info], SOURCE)}
          >
            Today
          </button>
        )}
        {showMetadata && (
          <>
            {timeLabel && <span className="number">{timeLabel}</span>}
            <span className={styles.rank}>
              <PriorityChip task={title} priority={isCard ? null : fields.priority} onClick={openAt('priority')} />
            </span>
            <span className={styles.due}>
              <DueChip task={title} date={isCard ? null : date} scheduled={isScheduled} onClick={openAt('date')} />
            </span>
          </>
        )}
      </div>
      {popup && (
        <RowPopup
          key={popup.kind === 'menu' ? `${popup.position.x} ${popup.position.y}` : popup.kind}
          info={info}
          popup={popup}
          onClose={() => setPopup(null)}
        />
      )}
    </>
  )
}
