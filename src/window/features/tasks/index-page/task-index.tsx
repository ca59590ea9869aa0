import { ArrowLeft, Search } from 'lucide-react'
import { useDeferredValue, useEffect, useRef, useState } from 'react'
import { tasksController, useOpenTaskInfos, useTaskCounts } from '#core/tasks/index.ts'
import { Button, IconButton, Spinner, TextField } from '#core/ui/index.ts'
import { navigationController } from '#core/workspace/index.ts'
import { TaskList } from '../list/task-list.tsx'
import { ViewTabs } from '../list/view-tabs.tsx'
import { addTypedTask } from '../quick-add/add-typed-task.ts'
import { TaskInput } from '../quick-add/task-input.tsx'
import { unsavedTasks } from '../quick-add/unsaved-tasks.ts'
import { useTaskFieldKey } from './use-task-field-key.ts'
import styles from './task-index.module.css'

type IndexView = 'today' | 'upcoming' | 'all' | 'done'

const TASK_INDEX_EMPTY_TEXTS: Record<IndexView, [head: string, sub: string]> = {
  today: [
    'Nothing on today.',
    "Tasks with a date of today or earlier, and the checklist in today's daily note, show up here.",
  ],
  upcoming: ['Nothing coming up.', 'Give a task a due or scheduled date and it shows up here on its day.'],
  all: ['No open tasks.', 'Any checklist line in a note is a task. Add one above, or write "- [ ]" in a note.'],
  done: ['Nothing finished yet.', 'Finished tasks stay in their notes, marked done, and show up here.'],
}

interface EmptyStateProps {
  view: IndexView
  search: string
  /** How many tasks the search finds in the other tabs. */
  elsewhere: number
  onShowAll(): void
}

function TaskIndexEmptyState({ view, search, elsewhere, onShowAll }: EmptyStateProps) {
  const found = search.trim() ? elsewhere : 0
  const noMatch = found ? `Nothing here matches "${search}".` : `Nothing matches "${search}".`
  const [head, sub] = search.trim() ? ['No matches.', noMatch] : TASK_INDEX_EMPTY_TEXTS[view]
  return (
    <div className={styles.empty}>
      <b>{head}</b>
      <p dir="auto">{sub}</p>
      {found > 0 && (
        <Button kind="plain" onClick={onShowAll}>
          Show {found} in all notes
        </Button>
      )}
    </div>
  )
}

/** All tasks of the vault, by their days and by their notes. */
export default function TaskIndex() {
  const [view, setView] = useState<IndexView>('today')
  const [typed, setTyped] = useState('')
  // Typing stays quick while a long list is being searched.
  const search = useDeferredValue(typed)
  const { isLoading } = useOpenTaskInfos(view === 'done')
  const { today, upcoming, all } = useTaskCounts(search)
  const page = useRef<HTMLDivElement>(null)
  useTaskFieldKey()
  useEffect(() => tasksController.opened(), [])

  function showView(next: IndexView) {
    setView(next)
    page.current?.scrollTo({ top: 0 })
    tasksController.viewChanged('task_index', next)
  }

  return (
    <div className={styles.scroller} ref={page}>
      <div className={styles.page}>
        <header className={styles.head}>
          <IconButton icon={ArrowLeft} turns label="Back" onClick={() => navigationController.returnToPrevious()} />
          <h1>Tasks</h1>
          <span dir="auto">
            {!isLoading && `${all} open`}
            {!isLoading && today > 0 && ` · ${today} today`}
          </span>
          <TextField
            className={typed ? styles.searching : ''}
            icon={Search}
            label="Search tasks"
            placeholder="Search tasks and notes"
            dir="auto"
            value={typed}
            onChange={setTyped}
            clearable="Clear search"
          />
        </header>
        <ViewTabs
          className={styles.tabs}
          view={view}
          tabs={[
            { id: 'today', label: 'Today', count: today },
            { id: 'upcoming', label: 'Upcoming', count: isLoading ? undefined : upcoming },
            { id: 'all', label: 'All notes', count: isLoading ? undefined : all },
            { id: 'done', label: 'Done' },
          ]}
          onChange={showView}
        />
        {view !== 'done' && (
          <TaskInput
            variant="compact"
            unsaved={unsavedTasks.page}
            showKeyHint
            placeholder="Add to today's note: Call the bank tomorrow !high"
            onCommit={(task) => addTypedTask(task, 'task_index')}
          />
        )}
        <TaskList
          view={view}
          density="page"
          search={search}
          empty={
            isLoading ? (
              <div className={styles.loading}>
                <Spinner />
              </div>
            ) : (
              <TaskIndexEmptyState
                view={view}
                search={search}
                elsewhere={view === 'all' ? 0 : all}
                onShowAll={() => showView('all')}
              />
            )
          }
        />
      </div>
    </div>
  )
}
