import {
  normalizeNewTaskLine,
  rewriteTaskLine,
  TASK_STATUS_SYMBOLS,
  withTaskTime,
  type TaskTime,
} from '#shared/markdown/index.ts'
import type { NoteEdit } from '#shared/notes/index.ts'
import { noteBaseName, pathDirName, todayDateString } from '#shared/paths/index.ts'
import { errorText, type IpcResult } from '#shared/result.ts'
import { plannedDateOf, type ActionItem, type TaskInfo } from '#shared/tasks/index.ts'
import { onboardingExperiment } from '../telemetry/onboarding-experiment.ts'
import { dailyNotesController } from '../daily-notes/daily-notes-controller.ts'
import { notesController } from '../notes/notes-controller.ts'
import { registerFeatureService } from '../registry/feature-services.ts'
import { getRuntime } from '../context/runtime-context.ts'
import type { FileOperationResult } from '../note-files/file-operation-result.ts'

import { trackEvent, type TrackEvent } from '../telemetry/track-event.ts'
import { settingsStore } from '../settings/settings-store.ts'
import { planInboxMigration, TASK_INBOX } from './inbox-migration.ts'
import {
  identityOfTaskText,
  insertTaskUnderHeading,
  linesOf,
  nearest,
  replaceLine,
  replaceTaskLine,
  type LineEdit,
} from './note-lines.ts'
import { createTaskRefresh, type TaskRefreshOptions } from './refresh-note-tasks.ts'
import { applyTaskPatch, taskLinePatch, type TaskChange } from './task-changes.ts'
import { readTasks } from './task-reader.ts'
import { taskRepository, type TaskQuery } from './task-repository.ts'
import { setTaskLineStatus } from './task-status.ts'
import { getTasksPort } from './tasks-port.ts'
import { tasksStore } from './tasks-store.ts'

export interface TasksControllerOptions extends TaskRefreshOptions {
  rewriteNote(path: string, edit: NoteEdit): Promise<string | null>
  readNote(path: string): Promise<string | null>
  vaultDir(): string | null
  /** Finds the daily note of a day, or makes it. */
  ensureDailyNote(date: string): Promise<{ success: boolean; path?: string; error?: string }>
  createNote(request: { title: string; content: string; targetFolder: string }): Promise<FileOperationResult>
  taskCreated(): void
  trackEvent: TrackEvent
}

export interface TaskTelemetry {
  event: string
  source?: string
}

export interface BulkTelemetry {
  event: 'tasks_bulk_action' | 'mobile_tasks_bulk_action' | 'dashboard_v2_tasks_bulk_action'
  count: number
  action: string
}

export interface NewTaskPlace {
  notePath?: string
  /** The day whose daily note takes the task; today when left out. */
  date?: string
}

export type CreateTaskResult = IpcResult<{ task: ActionItem | null }>

export interface MigrateTaskResult {
  success: boolean
  taskText: string
  status: string
  error?: string
}

const MANY_TASKS = 20_000
const ABSOLUTE = /^(?:\/|[A-Za-z]:[\\/])/
const CHECKBOX = /^([\s>]*(?:[-*+]|\d+[.)]) +)\[.\]/u
const BULK_EVENTS = new Set(['tasks_bulk_action', 'mobile_tasks_bulk_action', 'dashboard_v2_tasks_bulk_action'])

/**
 * The one door through which screens read and change tasks. A task is a line of a note: every change rewrites that line,
 * and the task's row follows from it. The lists show the expected result meanwhile.
 */
export function createTasksController(options: TasksControllerOptions) {
  const { db, store, getPort, trackEvent: report, vaultDir } = options
  const refreshNoteTasks = createTaskRefresh(options)
  const taskOf = (id: string) => store.getState().tasks.get(id)

  function resolveNotePath(path: string): string {
    const vault = vaultDir()?.replace(/[\\/]+$/, '')
    if (!vault || ABSOLUTE.test(path) || path.startsWith(`${vault}/`) || path.startsWith(`${vault}\\`)) return path
    return `${vault}/${path}`
  }

  /** Rows and lists follow the note at once. */
  async function rewriteTasks(path: string, edit: NoteEdit): Promise<string | null> {
    const text = await options.rewriteNote(path, edit)
    if (text !== null) await refreshNoteTasks(path, text)
    return text
  }

  async function createTaskNote(path: string, content: string): Promise<void> {
    const made = await options.createNote({ title: noteBaseName(path), content, targetFolder: pathDirName(path) })
    if (!made.success || !made.path) throw new Error(made.error || 'Could not create the note of the task')
    await refreshNoteTasks(made.path, content)
  }

  async function rewriteTaskInNote(task: ActionItem, edit: LineEdit): Promise<ActionItem | null> {
    const path = resolveNotePath(task.note_path)
    const written = await rewriteTasks(path, (text) => replaceTaskLine(text, task, edit)?.content ?? null)
    if (written === null) throw new Error('The task is no longer in its note')
    return taskOf(task.id) ?? null
  }

  /** Shows a change before it is in the note, and takes it back when it can't be written. */
  async function expecting(task: ActionItem, expected: ActionItem | null, name: string, work: () => Promise<unknown>) {
    const vault = vaultDir()
    if (expected) store.getState().upsertTask(expected)
    else store.getState().removeTaskFromStore(task.id)
    try {
      await work()
    } catch (error) {
      console.error(`[tasksController] ${name} failed, rolling back:`, error)
      if (vaultDir() === vault) store.getState().upsertTask(task)
      throw error
    }
  }

  function reportDeletion(telemetry: TaskTelemetry | undefined): void {
    if (!telemetry) return
    if (telemetry.event !== 'task_deleted') report('dashboard_v2_task_deleted')
    else if (telemetry.source) report('task_deleted', { source: telemetry.source })
    else report('task_deleted')
  }

  async function mutate(id: string, change: TaskChange, telemetry?: TaskTelemetry, source = 'unknown'): Promise<void> {
    const task = taskOf(id)
    if (!task) return console.warn('[tasksController] mutate: unknown id', id)
    if (change.delete) {
      await expecting(task, null, 'delete', () => rewriteTaskInNote(task, () => []))
      return reportDeletion(telemetry)
    }
    const { status } = change
    const today = todayDateString()
    let repeating = false
    await expecting(task, applyTaskPatch(task, change), 'mutate', () =>
      rewriteTaskInNote(task, (line) => {
        const changed = rewriteTaskLine(line, taskLinePatch(change)) ?? line
        if (!status) return [changed]
        const lines = setTaskLineStatus(changed, TASK_STATUS_SYMBOLS[status], today)
        repeating = (lines?.length ?? 0) > 1
        return lines
      }),
    )
    if (status === 'done' && task.status !== 'done') report('task_marked_done', { source, repeating })
    reportDeletion(telemetry)
  }

  /** True when it worked; the failure stands in the log. */
  async function succeeds(work: Promise<unknown>, name: string): Promise<boolean> {
    try {
      await work
      return true
    } catch (error) {
      console.error(`[tasksController] ${name} failed:`, error)
      return false
    }
  }

  async function addTask(
    line: string,
    { notePath, date = todayDateString() }: NewTaskPlace,
  ): Promise<CreateTaskResult> {
    let path = notePath && resolveNotePath(notePath)
    if (!path) {
      const daily = await options.ensureDailyNote(date)
      if (!daily.success || !daily.path) return { success: false, error: daily.error || "Could not open today's note" }
      path = daily.path
    }
    let lineNumber = 0
    const insert = (text: string) => {
      const { content, index } = insertTaskUnderHeading(text, line)
      lineNumber = index + 1
      return content
    }
    if ((await options.readNote(path)) === null) await createTaskNote(path, insert(''))
    else await rewriteTasks(path, insert)
    const added = (task: ActionItem) => task.note_path === path && task.line_number === lineNumber
    return { success: true, task: [...store.getState().tasks.values()].find(added) ?? null }
  }

  async function migrateInboxTasks(): Promise<void> {
    const vault = vaultDir()?.replace(/[\\/]+$/, '')
    const rows = vault ? await taskRepository.legacyInbox(db) : []
    if (!vault || !rows.length) return
    const path = `${vault}/${TASK_INBOX}.md`
    let { content, added } = planInboxMigration(rows, null)
    if ((await options.readNote(path)) !== null) {
      await rewriteTasks(path, (text) => {
        ;({ content, added } = planInboxMigration(rows, text))
        return content
      })
    } else if (content !== null) {
      await createTaskNote(path, content)
    }
    for (const { id } of rows) await taskRepository.destroy(db, id)
    report('tasks_inbox_migrated', { count: added })
  }

  /** Once for the window, also when it had no vault then; only a failure is tried again. */
  let migration: Promise<void> | null = null
  let loads = 0
  /** One load after the other, each from where the one before has ended. */
  let loaded: { turn: number | null; work: Promise<unknown> } = { turn: null, work: Promise.resolve() }

  const migrateOnce = () =>
    (migration ??= migrateInboxTasks().catch((error) => {
      console.error('[tasksController] inbox migration failed:', error)
      migration = null
    }))
  const isHeld = () => loaded.turn !== null || store.getState().isLoadingTasks

  async function loadAll(): Promise<void> {
    const load = ++loads
    const vault = loaded
    store.getState().setLoading(true)
    await migrateOnce()
    const read = async () => {
      const { turn, update } = await readTasks(db, vault.turn)
      if (vault !== loaded) return
      vault.turn = turn
      store.setState(({ tasks }) => ({ tasks: update(tasks), isLoadingTasks: load !== loads }))
    }
    await (vault.work = vault.work.then(read).catch((error) => {
      console.error('[tasksController] loadAll failed:', error)
      if (load === loads) store.getState().setLoading(false)
    }))
  }

  return {
    mutate,
    migrateInboxTasks,
    loadAll,
    /** For whoever shows tasks. */
    loadOnce: async (): Promise<void> => (isHeld() ? undefined : loadAll()),
    /** After changes. Very many tasks weigh on the whole window, so they wait for the first screen that shows them. */
    async keepUp(): Promise<void> {
      if (isHeld() || !(await taskRepository.hasMoreThan(db, MANY_TASKS))) await loadAll()
      else await migrateOnce()
    },
    find: async (id: string): Promise<ActionItem | null> => taskOf(id) ?? taskRepository.find(db, id),
    /** For another vault: a load that is still running must not fill the lists again. */
    reset(): void {
      loads++
      loaded = { turn: null, work: Promise.resolve() }
      store.getState().reset()
    },

    query: (filter?: TaskQuery) => taskRepository.query(db, filter),
    listOpen: (limit = 200) => taskRepository.query(db, { status: ['open', 'in_progress'], checked: 0, limit }),
    listCompleted: (limit = 50) =>
      taskRepository.query(db, { status: ['done', 'cancelled'], orderBy: 'completed', limit }),
    identityOf: ({ text }: ActionItem): string => identityOfTaskText(text) ?? text,

    async create(text: string, telemetry?: TaskTelemetry | null, place: NewTaskPlace = {}): Promise<CreateTaskResult> {
      const line = normalizeNewTaskLine(text)
      if (!line) return { success: false, error: 'empty task text' }
      try {
        const result = await addTask(line, place)
        if (result.success && telemetry) {
          if (!telemetry.source?.startsWith('onboarding')) options.taskCreated()
          report('task_quick_add', { source: telemetry.source })
        }
        return result
      } catch (error) {
        console.error('[tasksController] create failed:', error)
        return { success: false, error: errorText(error) }
      }
    },

    toggle: (id: string, done: boolean, source?: string): Promise<boolean> =>
      succeeds(mutate(id, { status: done ? 'done' : 'open' }, undefined, source), 'toggle'),
    destroy: (id: string): Promise<boolean> => succeeds(mutate(id, { delete: true }), 'destroy'),

    async schedule(info: TaskInfo, target: { date: string; time: TaskTime | null }, method: string): Promise<void> {
      const change: TaskChange = {}
      const text = withTaskTime(info.description, target.time)
      if (text !== info.description) change.text = text
      if (target.date !== plannedDateOf(info)) change.scheduled = target.date
      if (!Object.keys(change).length) return
      await mutate(info.task.id, change, undefined, 'planner')
      const moved = change.scheduled !== undefined
      report('planner_task_scheduled', { method, timed: target.time !== null, moved_day: moved })
    },

    async moveToToday(infos: readonly TaskInfo[], source: string): Promise<void> {
      const today = todayDateString()
      let count = 0
      for (const { task, fields } of infos) {
        const change = fields.due && fields.due < today ? { due_date: today } : { scheduled: today }
        if (await succeeds(mutate(task.id, change, undefined, source), 'moveToToday')) count++
      }
      if (count) report('task_moved_to_today', { source, count })
    },

    async bulkMutate(
      ids: readonly string[],
      change: TaskChange,
      telemetry?: BulkTelemetry | null,
      source = 'bulk',
    ): Promise<void> {
      for (const id of ids) await mutate(id, change, undefined, source)
      if (!telemetry || !BULK_EVENTS.has(telemetry.event)) return
      report(telemetry.event, { count: telemetry.count, action: telemetry.action })
    },

    /** For lines that are shown without their rows. Changes the one nearest to the line number. */
    async updateStatusDirect(
      notePath: string,
      lineText: string,
      status: 'open' | 'in_progress' | 'done',
      lineNumber: number | null = null,
    ): Promise<boolean> {
      if (!['open', 'in_progress', 'done'].includes(status)) return false
      const symbol = TASK_STATUS_SYMBOLS[status]
      try {
        const written = await rewriteTasks(resolveNotePath(notePath), (text) => {
          const equal = linesOf(text).flatMap((line, index) => (line === lineText ? [index] : []))
          const index = nearest(equal, (lineNumber ?? 0) - 1)
          return index === undefined ? null : replaceLine(text, index, (line) => setTaskLineStatus(line, symbol))
        })
        return written !== null
      } catch (error) {
        console.error('[tasksController] updateStatusDirect failed:', error)
        return false
      }
    },

    /** Marks the line as carried over to another note. */
    async migrate(id: string): Promise<MigrateTaskResult> {
      const task = taskOf(id) ?? (await taskRepository.find(db, id))
      if (!task) return { success: false, taskText: '', status: '', error: 'Task not found' }
      const { text: taskText, status } = task
      try {
        await rewriteTaskInNote(task, (line) => [line.replace(CHECKBOX, '$1[>]')])
        return { success: true, taskText, status }
      } catch (error) {
        return { success: false, taskText, status, error: errorText(error) }
      }
    },

    onTaskChanged: (listener: (task: ActionItem) => void) => getPort().onTaskChanged(listener),
    onTaskRemoved: (listener: (id: string) => void) => getPort().onTaskRemoved(listener),
    onActionItemsChanged: (listener: (change: { notePath: string }) => void) =>
      getPort().onActionItemsChanged(listener),
    onTaskQuickCaptureShown: (listener: () => void) => getPort().onTaskQuickCaptureShown(listener),
    onNotificationNavigateToTask: (listener: (taskId: string) => void) =>
      getPort().onNotificationNavigateToTask(listener),
    hideTaskQuickCapture: () => getPort().hideTaskQuickCapture(),
    openNoteInMainWindow: (path: string) => getPort().openNoteInMainWindow(path),

    opened: (surface = 'desktop') =>
      void report(surface === 'mobile' ? 'mobile_task_index_opened' : 'task_index_opened'),
    viewChanged: (surface: string, view: string) => void report('tasks_view_changed', { surface, view }),
    quickCaptureOpened: () => void report('task_quick_capture_opened'),
    dashboardStatusCycled: (from: string, to: string) => void report('dashboard_v2_task_status_cycle', { from, to }),
    dashboardStatusSet: (status: string) => void report('dashboard_v2_task_status_set', { status }),
    dashboardPrioritySet: (priority: string | null) =>
      void report('dashboard_v2_task_priority_set', { priority: priority || 'none' }),
    dashboardDueSet: (cleared: boolean) => void report('dashboard_v2_task_due_set', { cleared }),
  }
}

export type TasksController = ReturnType<typeof createTasksController>

const { db, vaultDir } = getRuntime().adapters

export const tasksController = createTasksController({
  db,
  vaultDir,
  store: tasksStore,
  getPort: getTasksPort,
  getSettings: () => settingsStore.getState().settings,
  rewriteNote: notesController.rewrite,
  readNote: notesController.read,
  ensureDailyNote: (date) => dailyNotesController.ensureDate(date),
  createNote: ({ title, content, targetFolder }) =>
    notesController.create({ title, content, targetDirectory: targetFolder, isQuickCapture: false }),
  taskCreated: () => onboardingExperiment.taskAction('task_created'),
  trackEvent,
})

declare module '../registry/feature-services.ts' {
  interface FeatureServices {
    /** The window's lists of tasks, as far as files, settings and vaults make them change. */
    'task-lists': {
      loadAll(): Promise<unknown>
      /** Empties them for another vault. */
      reset(): void
    }
  }
}

registerFeatureService('task-lists', { loadAll: tasksController.keepUp, reset: tasksController.reset })
