import { useDeferredValue, useEffect, useState } from 'react'
import { fileAt } from '#core/note-files/known-files.ts'
import { localTextStorage } from '#core/platform/index.ts'
import {
  OPEN_TASKS,
  noteTitleFromPath,
  tasksController,
  useDayTaskInfos,
  useTaskCounts,
  useTaskGroups,
} from '#core/tasks/index.ts'
import { dashboardController, navigationController } from '#core/workspace/index.ts'
import { isMarkdownNotePath, stripLockedSuffix } from '#shared/paths/index.ts'
import { addTypedTask } from '../quick-add/add-typed-task.ts'
import { TaskInput } from '../quick-add/task-input.tsx'
import { unsavedTaskFor, unsavedTasks } from '../quick-add/unsaved-tasks.ts'
import { TaskList } from './task-list.tsx'
import { ViewTabs } from './view-tabs.tsx'
import styles from './right-bar-tasks.module.css'

const NO_MORE_DAYS: string[] = []

const TASK_RAIL_EMPTY_TEXTS = {
  today: "Nothing due today. Tasks with a date, and the checklist in today's note, show up here.",
  note: 'No checklist in this note yet.',
  all: 'No open tasks in your notes.',
}
// The index holds no word of them.
const PROTECTED_HINT = 'Tasks of protected notes are not listed'
type TasksRailView = keyof typeof TASK_RAIL_EMPTY_TEXTS

const VIEW_KEY = 'yorv.rightBar.tasksView'
function storedView(): TasksRailView {
  const stored = localTextStorage.get(VIEW_KEY)
  return stored === 'note' || stored === 'all' ? stored : 'today'
}

function openTasksPage() {
  dashboardController.tasksOpenedFromToday('right_bar_tasks')
  navigationController.setCurrentView('tasks')
}

/** The day's tasks, or those of the open note, beside the text. */
export default function RightBarTasks({ path: shownFile }: { path: string | null }) {
  // Boards, PDFs and pictures hold no tasks.
  const path = shownFile && isMarkdownNotePath(shownFile) ? shownFile : null
  const isProtected = !path && shownFile !== null && isMarkdownNotePath(stripLockedSuffix(shownFile))
  const [chosen, setChosen] = useState(storedView)
  // Without an open note, today's tasks are shown, but the choice is kept.
  const view = chosen === 'note' && !path ? 'today' : chosen
  // When the user changes tabs, the note is shown before its tasks.
  const shownPath = useDeferredValue(path)
  const { isLoading, ctx } = useDayTaskInfos(NO_MORE_DAYS, shownPath)
  const showsAll = view === 'all'
  useEffect(() => {
    if (showsAll) void tasksController.loadPart(OPEN_TASKS)
  }, [showsAll, ctx])
  const { today } = useTaskCounts()
  const note = useTaskGroups('note', shownPath)
  const openInNote = note.sections.find(({ key }) => key === 'open')?.items.length
  const notePath = view === 'note' && path ? path : undefined

  return (
    <>
      <div className={styles.head}>
        <ViewTabs
          view={view}
          tabs={[
            { id: 'today', label: 'Today', count: today },
            {
              id: 'note',
              label: 'This note',
              count: openInNote,
              disabled: !path,
              title: path ? undefined : isProtected ? PROTECTED_HINT : 'Open a note to see its checklist',
            },
            { id: 'all', label: 'All' },
          ]}
          onChange={(next) => {
            setChosen(next)
            localTextStorage.set(VIEW_KEY, next)
            tasksController.viewChanged('right_bar', next)
          }}
        />
        <button type="button" onClick={openTasksPage}>
          All tasks <span className={styles.arrow}>→</span>
        </button>
      </div>
      <div className="content">
        {notePath && <b className={`${styles.title} cut`}>{noteTitleFromPath(notePath)}</b>}
        <TaskList
          view={view}
          notePath={shownPath}
          density="rail"
          bulkEvent="dashboard_v2_tasks_bulk_action"
          empty={<p className="quiet">{isLoading ? 'Loading…' : TASK_RAIL_EMPTY_TEXTS[view]}</p>}
        />
      </div>
      <div className={styles.add}>
        <TaskInput
          key={notePath && fileAt(notePath).id}
          variant="compact"
          unsaved={notePath ? unsavedTaskFor(notePath) : unsavedTasks['right-bar']}
          placeholder={notePath ? `Add to ${noteTitleFromPath(notePath)}` : "Add to today's note"}
          onCommit={(task) => addTypedTask(task, `right_bar_${view}`, notePath)}
        />
      </div>
    </>
  )
}
