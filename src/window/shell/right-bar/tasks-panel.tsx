import { useDeferredValue, useMemo, useState } from 'react'
import { dashboardController, navigationController } from '#core/workspace/index.ts'
import { mainViews } from '#core/registry/views.ts'
import { noteTitleFromPath, taskSections, tasksController, useTaskGroups, useTaskInfos } from '#core/tasks/index.ts'
import { moveAlong } from '#core/ui/index.ts'
import { AddTask } from './add-task.tsx'
import { tasksRailViewStore, type TasksRailView } from './stored-views.ts'
import { TaskRail } from './task-rail.tsx'

const MOST_TASKS = 30

const TASK_RAIL_EMPTY_TEXTS: Record<TasksRailView, string> = {
  today: "Nothing due today. Tasks with a date, and the checklist in today's note, show up here.",
  note: 'No checklist in this note yet.',
  all: 'No open tasks in your notes.',
}

function openTasksPage() {
  dashboardController.tasksOpenedFromToday('right_bar_tasks')
  navigationController.setCurrentView('tasks')
}

export function RightBarTasks({ path }: { path: string | null }) {
  const [chosen, setChosen] = useState(tasksRailViewStore.load)
  // The choice is kept: it counts again as soon as a note is open.
  const view = chosen === 'note' && !path ? 'today' : chosen
  const { infos, ctx, isLoading: isReading } = useTaskInfos()
  const today = useTaskGroups('today')
  // Another tab shows its note first.
  const note = useTaskGroups('note', useDeferredValue(path))
  const all = useMemo(() => (view === 'all' ? taskSections('all', infos, ctx) : []), [view, infos, ctx])
  const isLoading = isReading && !today.count
  const sections = { today: today.sections, note: note.sections, all }[view]
  const openInNote = note.sections.find(({ key }) => key === 'open')?.items.length ?? 0

  const choose = (next: TasksRailView) => {
    setChosen(next)
    tasksRailViewStore.save(next)
    tasksController.viewChanged('right_bar', next)
  }
  const tab = (value: TasksRailView, label: string, count = 0) => (
    <button
      type="button"
      role="tab"
      aria-selected={view === value}
      tabIndex={view === value ? 0 : -1}
      disabled={value === 'note' && !path}
      title={value === 'note' && !path ? 'Open a note to see its checklist' : undefined}
      onClick={() => choose(value)}
    >
      {label} {count > 0 && <span className="number">{count}</span>}
    </button>
  )
  return (
    <>
      <div className="views">
        <div role="tablist" aria-label="Task view" onKeyDown={(event) => moveAlong(event)}>
          {tab('today', 'Today', today.count)}
          {tab('note', 'This note', openInNote)}
          {tab('all', 'All')}
        </div>
        {mainViews.find('tasks') && (
          <button type="button" onClick={openTasksPage}>
            All tasks <span className="arrow">→</span>
          </button>
        )}
      </div>
      <div className="content">
        {view === 'note' && path && <b className="note-title cut">{noteTitleFromPath(path)}</b>}
        {isLoading && <p className="quiet">Loading…</p>}
        {!isLoading && !sections.length && <p className="quiet">{TASK_RAIL_EMPTY_TEXTS[view]}</p>}
        {!isLoading && (
          <TaskRail
            key={view}
            view={view}
            sections={sections}
            today={ctx.today}
            limit={view === 'all' ? undefined : MOST_TASKS}
          />
        )}
      </div>
      <AddTask
        placeholder={view === 'note' && path ? `Add to ${noteTitleFromPath(path)}` : "Add to today's note"}
        telemetry={{ event: 'task_quick_add', source: `right_bar_${view}` }}
        notePath={view === 'note' && path ? path : undefined}
      />
    </>
  )
}
