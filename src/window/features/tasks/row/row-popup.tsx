import { useState, type MouseEvent, type ReactNode } from 'react'
import { isBoardCard, tasksController, type TaskInfo } from '#core/tasks/index.ts'
import { changeTask } from '../pickers/change-task.ts'
import { taskStatusKey } from '../pickers/task-choices.ts'
import { TaskContextMenu } from '../pickers/task-context-menu.tsx'
import { TaskDatePicker } from '../pickers/task-date-picker.tsx'
import { TaskPriorityMenu, TaskStatusMenu } from '../pickers/task-menus.tsx'

/** Names the row in the statistics of changed tasks. */
export const ROW_SOURCE = 'task_row'

interface PopupProps {
  info: TaskInfo
  anchor: HTMLElement
  onClose(): void
}

const StatusPopup = ({ info, ...place }: PopupProps) => (
  <TaskStatusMenu
    {...place}
    status={taskStatusKey(info)}
    card={isBoardCard(info.task)}
    onPick={(status) => {
      void changeTask(info, { status }, ROW_SOURCE)
      tasksController.dashboardStatusSet(status)
    }}
  />
)

const PriorityPopup = ({ info, ...place }: PopupProps) => (
  <TaskPriorityMenu
    {...place}
    priority={info.fields.priority}
    onPick={(priority) => {
      void changeTask(info, { priority }, ROW_SOURCE)
      tasksController.dashboardPrioritySet(priority)
    }}
  />
)

const DatePopup = ({ info, ...place }: PopupProps) => {
  const { due, scheduled } = info.fields
  return (
    <TaskDatePicker
      {...place}
      atEnd
      value={due ?? scheduled}
      onChange={(date) => {
        void changeTask(info, due || !scheduled ? { due_date: date } : { scheduled: date }, ROW_SOURCE)
        tasksController.dashboardDueSet(date === null)
      }}
    />
  )
}

const POPUPS = { status: StatusPopup, priority: PriorityPopup, date: DatePopup }

type PopupKind = keyof typeof POPUPS

export interface RowPopup {
  /** Opens a popup at the element that was clicked, or closes it again. */
  openAt(kind: PopupKind): (event: MouseEvent<HTMLElement>) => void
  /** Opens the task's menu at the pointer. */
  openMenu(event: MouseEvent): void
  element: ReactNode
}

/** The popups through which a row changes its task. Only one is open at a time. */
export function useRowPopup(info: TaskInfo): RowPopup {
  const [open, setOpen] = useState<{ kind: PopupKind; anchor: HTMLElement } | null>(null)
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null)
  const Popup = open && POPUPS[open.kind]
  return {
    openAt: (kind) => (event) => {
      event.preventDefault()
      event.stopPropagation()
      const anchor = event.currentTarget
      setMenu(null)
      setOpen((current) => (current?.kind === kind ? null : { kind, anchor }))
    },
    openMenu(event) {
      event.preventDefault()
      setOpen(null)
      setMenu({ x: event.clientX, y: event.clientY })
    },
    element: (
      <>
        {Popup && <Popup key={open.kind} info={info} anchor={open.anchor} onClose={() => setOpen(null)} />}
        {menu && (
          <TaskContextMenu key={`${menu.x} ${menu.y}`} info={info} position={menu} onClose={() => setMenu(null)} />
        )}
      </>
    ),
  }
}
