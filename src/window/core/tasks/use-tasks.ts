import { useEffect, useMemo } from 'react'
import { dailyNoteDateResolver, todayDateString } from '#shared/paths/index.ts'
import { toTaskInfos, type ActionItem, type TaskInfo } from '#shared/tasks/index.ts'
import { navigationController } from '../controllers/navigation-controller.ts'
import { notesController } from '../controllers/notes-controller.ts'
import { settingsStore } from '../settings/settings-store.ts'
import { appStore } from '../stores/app-store.ts'
import { editorPanelsStore } from '../stores/editor-panels-store.ts'
import { findNote } from '../stores/note-list.ts'
import { taskSections, type TaskSection, type TaskView } from './task-groups.ts'
import type { TaskViewContext } from './task-views.ts'
import { tasksController } from './tasks-controller.ts'
import { tasksStore } from './tasks-store.ts'

function noteModified(path: string): number | null {
  const note = findNote(appStore.getState().notes, path)
  return note ? +note.modified : null
}

function useTaskViewContext(): TaskViewContext {
  const today = todayDateString()
  const vault = appStore((state) => state.vaultPath)
  const globalFilter = settingsStore((state) => state.getSetting('tasks.globalFilter')).trim()
  const folder = settingsStore((state) => state.getSetting('dailyNotes.folder'))
  const format = settingsStore((state) => state.getSetting('dailyNotes.dateFormat'))
  return useMemo(
    () => ({ today, globalFilter, noteModified, dailyNoteDate: dailyNoteDateResolver(vault, folder, format) }),
    [today, globalFilter, vault, folder, format],
  )
}

/** What the last caller worked out: several lists show the same tasks at once. */
let last: { tasks: ReadonlyMap<string, ActionItem>; key: string; infos: readonly TaskInfo[] } | undefined

function taskInfosOf(tasks: ReadonlyMap<string, ActionItem>, context: TaskViewContext, key: string): readonly TaskInfo[] {
  if (last?.tasks !== tasks || last.key !== key) last = { tasks, key, infos: toTaskInfos([...tasks.values()], context) }
  return last.infos
}

export interface Tasks {
  infos: readonly TaskInfo[]
  ctx: TaskViewContext
}

/** Every task of the vault, read once and then kept up to date. */
export function useTaskInfos(): Tasks {
  const tasks = tasksStore((state) => state.tasks)
  const ctx = useTaskViewContext()
  const { vaultPath } = appStore.getState()
  const { settings } = settingsStore.getState()
  useEffect(() => {
    const { tasks: known, isLoadingTasks } = tasksStore.getState()
    if (!known.size && !isLoadingTasks) void tasksController.loadAll()
  }, [])
  const key = [ctx.today, ctx.globalFilter, vaultPath, settings['dailyNotes.folder'], settings['dailyNotes.dateFormat']].join('\n')
  const infos = useMemo(() => taskInfosOf(tasks, ctx, key), [tasks, ctx, key])
  return { infos, ctx }
}

export interface TaskGroups {
  sections: TaskSection[]
  count: number
}

export function useTaskGroups(view: TaskView, notePath: string | null = null, search = ''): TaskGroups {
  const { infos, ctx } = useTaskInfos()
  return useMemo(() => {
    const sections = taskSections(view, infos, ctx, notePath, search)
    return { sections, count: sections.reduce((sum, { items }) => sum + items.length, 0) }
  }, [view, infos, ctx, notePath, search])
}

/** Shows the line of a task, or the board that it stands on. */
export function openTaskSource({ source_type, note_path, line_number }: ActionItem): void {
  if (source_type === 'board') return navigationController.openKanbanBoard(note_path)
  navigationController.setCurrentView('files')
  notesController.open(note_path, true, 'task_context_menu')
  if (line_number) editorPanelsStore.getState().setPendingScrollLine(line_number)
}
