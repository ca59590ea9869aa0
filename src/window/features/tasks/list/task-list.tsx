import { ChevronRight, FileSymlink } from 'lucide-react'
import { useRef, useState, type MouseEvent, type ReactNode } from 'react'
import { namesakeFolder } from '#core/notes/index.ts'
import {
  isBoardCard,
  openTaskSource,
  tasksController,
  useLoadedTask,
  useTaskGroups,
  type ActionItem,
  type BulkTelemetry,
  type TaskChange,
  type TaskInfo,
  type TaskSection,
  type TaskView,
} from '#core/tasks/index.ts'
import { Icon, IconButton, useFocusInList } from '#core/ui/index.ts'
import { TaskDetail } from '../detail/task-detail.tsx'
import { changeTask } from '../pickers/change-task.ts'
import { isFinishedStatus, taskStatusKey } from '../pickers/task-choices.ts'
import { TaskRow } from '../row/task-row.tsx'
import { sectionsInView } from './sections-in-view.ts'
import { TaskBulkBar } from './task-bulk-bar.tsx'
import { useRowSizes } from './use-row-sizes.ts'
import { useSelection } from './use-selection.ts'
import { useStillTasks } from './use-still-tasks.ts'
import { useViewRange } from './use-view-range.ts'
import styles from './task-list.module.css'

export interface TaskListProps {
  view: TaskView
  notePath?: string | null
  /** "page" is for the Tasks page, "rail" for the right bar and the capture windows. */
  density: 'page' | 'rail'
  search?: string
  /** Shown when there are no tasks. */
  empty?: ReactNode
  bulkEvent?: BulkTelemetry['event']
  /** Shows the task in its note. Windows that show no notes have to replace it. */
  onOpenSource?(task: ActionItem): void
}

/** Cards change only on their board. */
const selectable = (infos: readonly TaskInfo[]) => infos.flatMap(({ task }) => (isBoardCard(task) ? [] : [task.id]))

/** Returns the field that is nearest to a list, since the window may show several lists. */
function fieldForNewTasks(list: HTMLElement | null): HTMLElement | null {
  for (let around = list; around; around = around.parentElement) {
    const field = around.querySelector<HTMLElement>('[data-task-input]')
    if (field) return field
  }
  return null
}

interface HeadingProps {
  section: TaskSection
  isFolded: boolean
  onFold(): void
  onSelectAll(): void
  onOpenSource(task: ActionItem): void
}

function Heading({ section, isFolded, onFold, onSelectAll, onOpenSource }: HeadingProps) {
  const { key, label, items, collapsible, notePath } = section
  if (!label) return null
  const folder = notePath && namesakeFolder(notePath)
  return (
    <header className={styles.heading}>
      <h2>
        {collapsible ? (
          <button type="button" aria-expanded={!isFolded} onClick={onFold}>
            <Icon of={ChevronRight} className={styles.turn} />
            <span className="cut">{label}</span>
          </button>
        ) : (
          label
        )}
      </h2>
      <span className="number">{items.length}</span>
      {folder && (
        <span className={`cut ${styles.folder}`} title={folder}>
          {folder}
        </span>
      )}
      {(key === 'overdue' || key === 'earlier') && selectable(items).length > 0 && (
        <button
          type="button"
          className={styles.all}
          data-tip="Select every task here, then mark them done or cancelled, move them to today or delete them"
          onClick={onSelectAll}
        >
          Select all
        </button>
      )}
      {notePath && (
        <IconButton
          small
          icon={FileSymlink}
          label={`Open ${label}`}
          data-tip="Open note"
          className={styles.open}
          onClick={() => onOpenSource(items[0]!.task)}
        />
      )}
    </header>
  )
}

/** The tasks of a view in their sections, to be ticked, opened, and changed together. */
export function TaskList(props: TaskListProps) {
  const { view, notePath = null, density, search = '', empty, bulkEvent = 'tasks_bulk_action' } = props
  const { onOpenSource = openTaskSource } = props
  const still = useStillTasks(useTaskGroups(view, notePath, search).sections, [view, notePath, search].join('\n'))
  const sections = still.rows
  const [foldedHere, setFoldedHere] = useState<ReadonlySet<string>>(new Set(['finished', 'older']))
  // A search shows what it finds in all sections.
  const [foldedInSearch, setFoldedInSearch] = useState<ReadonlySet<string>>(new Set())
  const [folded, setFolded] = search ? [foldedInSearch, setFoldedInSearch] : [foldedHere, setFoldedHere]
  const [detailId, setDetailId] = useState<string | null>(null)
  const [isAskingToDelete, setAskingToDelete] = useState(false)
  const [isChanging, setChanging] = useState(false)
  const list = useRef<HTMLDivElement>(null)

  const isFolded = ({ collapsible, key }: TaskSection) => Boolean(collapsible) && folded.has(key)
  const find = (isWanted: (info: TaskInfo) => boolean) => sections.flatMap(({ items }) => items.filter(isWanted))
  // The details stay open when a change moves the task to another list.
  const detail = useLoadedTask(detailId)
  const selection = useSelection(`${view}\n${notePath}`, list, Boolean(detail))
  const selected = selection.ids.size ? find(({ task }) => selection.ids.has(task.id)) : []
  const focusKeeping = useFocusInList(list, {
    items: '[data-task-id]',
    // After a tick, the focus goes to the next row's tick box. After any other key, it goes to the next title.
    partOf: (row, before) => row.querySelector(before.matches('.status-pip') ? '.status-pip' : 'button:not([role])'),
    whenEmpty: () => fieldForNewTasks(list.current),
  })
  const { from, to } = useViewRange(list)
  const { parts, before, after } = sectionsInView(sections, isFolded, from, to, useRowSizes(list, view))

  const clearSelection = () => {
    selection.clear()
    setAskingToDelete(false)
  }
  const toggleSelected = (id: string) => {
    selection.toggle(id)
    setAskingToDelete(false)
  }

  function toggle(info: TaskInfo, click: MouseEvent) {
    const status = isFinishedStatus(taskStatusKey(info)) ? 'open' : 'done'
    if (still.tick(info, click)) void changeTask(info, { status }, 'task_list')
  }

  /** With Shift, selects everything since the last click. */
  function select({ shiftKey }: MouseEvent, id: string) {
    if (!shiftKey) return toggleSelected(id)
    const visible = sections.flatMap((section) => (isFolded(section) ? [] : section.items))
    selection.extendTo(id, selectable(visible))
  }

  function press(event: MouseEvent, { task }: TaskInfo) {
    const { id } = task
    if (isBoardCard(task)) onOpenSource(task)
    else if (event.ctrlKey || event.metaKey) {
      event.preventDefault()
      toggleSelected(id)
    } else if (event.shiftKey) {
      event.preventDefault()
      select(event, id)
    } else if (selection.ids.has(id)) toggleSelected(id)
    else {
      clearSelection()
      setDetailId(id)
    }
  }

  function fold(key: string) {
    const next = new Set(folded)
    if (!next.delete(key)) next.add(key)
    setFolded(next)
  }

  /** `change` returns the tasks that could not be changed: they stay selected. */
  async function runForSelected(change: () => Promise<string[]>) {
    setAskingToDelete(false)
    setChanging(true)
    try {
      const failed = new Set(await change())
      selection.drop([...selection.ids].filter((id) => !failed.has(id)))
    } finally {
      setChanging(false)
    }
  }

  function changeSelected(change: TaskChange, action: string) {
    const there = new Set(selected.map(({ task }) => task.id))
    const ids = [...selection.ids].filter((id) => there.has(id))
    const telemetry = { event: bulkEvent, count: ids.length, action }
    return runForSelected(() => tasksController.bulkMutate(ids, change, telemetry))
  }

  function moveToToday() {
    const source = density === 'page' ? 'task_list_bulk' : 'right_bar_bulk'
    return runForSelected(() => tasksController.moveToToday(selected, source))
  }

  return (
    <div className={`${styles.list} ${styles[density]}`} ref={list} data-rows {...focusKeeping}>
      {!sections.length && empty}
      <div style={{ height: before }} />
      {parts.map(({ section, items, hasHeading }) => (
        <section key={section.key} aria-label={section.label ?? undefined} onClickCapture={still.stay}>
          {hasHeading && (
            <Heading
              section={section}
              isFolded={isFolded(section)}
              onFold={() => fold(section.key)}
              onSelectAll={() => {
                setDetailId(null)
                setAskingToDelete(false)
                // Also those that a short list leaves out: the heading counts them.
                selection.replace(selectable((sections.find(({ key }) => key === section.key) ?? section).items))
              }}
              onOpenSource={onOpenSource}
            />
          )}
          {items.length > 0 && (
            <ul>
              {items.map((info) => (
                <li key={info.task.id} style={{ height: still.heightOf(info) }}>
                  <TaskRow
                    info={still.shown(info)}
                    showNote={view === 'today' || view === 'upcoming' || view === 'done' || section.key === 'older'}
                    showMetadata={density === 'page'}
                    focused={info.task.id === detailId}
                    selected={selection.ids.has(info.task.id)}
                    selectionActive={selection.ids.size > 0}
                    onToggle={toggle}
                    onMoveToToday={still.moveToToday}
                    onActivate={(event) => press(event, info)}
                    onSelect={(click) => select(click, info.task.id)}
                  />
                </li>
              ))}
            </ul>
          )}
        </section>
      ))}
      <div style={{ height: after }} />
      {selected.length > 0 && !detail && (
        <TaskBulkBar
          count={selected.length}
          confirmDelete={isAskingToDelete}
          isChanging={isChanging}
          onClear={clearSelection}
          onDone={() => void changeSelected({ status: 'done' }, 'done')}
          onToday={() => void moveToToday()}
          onCancelTasks={() => void changeSelected({ status: 'cancelled' }, 'cancel')}
          onDeleteRequest={() => setAskingToDelete(true)}
          onDeleteConfirm={() => void changeSelected({ delete: true }, 'delete')}
          onDeleteCancel={() => setAskingToDelete(false)}
        />
      )}
      {detailId && (
        <TaskDetail
          info={detail}
          onClose={() => setDetailId(null)}
          onGoToSource={(task) => {
            setDetailId(null)
            onOpenSource(task)
          }}
        />
      )}
    </div>
  )
}
