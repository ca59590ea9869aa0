import { isBelow, isBoardPath, isDrawingPath } from '../paths/index.ts'
import { fenceWalker } from './fences.ts'
import { frontMatterLength } from './front-matter.ts'
import { readFrontMatterTexts } from './read-front-matter.ts'
import { scheduleBlockLines } from './schedule.ts'
import type { TaskMetadata } from './task-metadata.ts'
import {
  extractTaskTags,
  normalizeTaskText,
  parseTaskLine,
  taskStatusOf,
  taskTextOf,
  toCleanText,
  type TaskPriority,
} from './task-line.ts'

export type DbTaskPriority = 'urgent' | 'high' | 'medium' | 'low'
export type DbTaskStatus = 'open' | 'in_progress' | 'done' | 'cancelled' | 'migrated' | 'archived' | 'orphaned'
type NoteTaskStatus = 'todo' | 'in_progress' | 'done' | 'cancelled'

/** A task of a note, as the index stores it. */
export interface ParsedNoteTask extends TaskMetadata {
  /** The line after its checkbox, with fields, ids and tags. */
  text: string
  identity: string
  status: NoteTaskStatus
  checked: boolean
  /** From 1. */
  lineNumber: number
}

export interface TaskExclusionSettings {
  /** Names of folders at any depth. */
  folders: string[]
  /** The path of the templates folder, or an empty text. */
  templates: string
  /** Text that a line must hold to count as a task; empty when every line counts. */
  globalFilter: string
}

export const DB_PRIORITIES: Record<TaskPriority, DbTaskPriority> = {
  highest: 'urgent',
  high: 'high',
  medium: 'medium',
  low: 'low',
  lowest: 'low',
}

const NOTE_STATUSES = { TODO: 'todo', IN_PROGRESS: 'in_progress', DONE: 'done', CANCELLED: 'cancelled' } as const

/** What a note's front matter says about its tasks, in lower case; undefined when it doesn't mention them. */
export function readTasksKey(text: string): string | undefined {
  const written = Object.entries(readFrontMatterTexts(text)).find(([key]) => key.toLowerCase() === 'tasks')
  return written && String(written[1]).toLowerCase()
}

/** Whether a note's checkboxes are tasks. */
export function readTasksMode(text: string): 'auto' | 'false' | 'default' {
  const value = readTasksKey(text) ?? ''
  if (['auto', 'true'].includes(value)) return 'auto'
  return ['false', 'no', 'off'].includes(value) ? 'false' : 'default'
}

/** The tasks of a note's text, in line order. */
export function parseNoteTaskLines(text: string, options: { globalFilter?: string } = {}): ParsedNoteTask[] {
  // Most notes contain no checkbox, and needn't be split into lines.
  if (!/\[.\]/u.test(text) || readTasksMode(text) === 'false') return []
  const lines = text.split('\n')
  const globalFilter = options.globalFilter?.trim() ?? ''
  let planned: Set<number> | undefined
  const tasks: ParsedNoteTask[] = []
  const isCode = fenceWalker()
  for (let index = frontMatterLength(lines); index < lines.length; index++) {
    const line = lines[index]!
    if (isCode(line)) continue
    const parsed = parseTaskLine(line)
    if (!parsed) continue
    const type = taskStatusOf(parsed.symbol)
    if (type === 'NON_TASK' || (globalFilter && !parsed.description.includes(globalFilter))) continue
    planned ??= scheduleBlockLines(lines)
    if (planned.has(index)) continue
    const { description, fields } = parsed
    tasks.push({
      text: taskTextOf(line),
      cleanText: toCleanText(description, globalFilter),
      identity: normalizeTaskText(description),
      status: NOTE_STATUSES[type],
      checked: type === 'DONE' || type === 'CANCELLED',
      lineNumber: index + 1,
      priority: fields.priority && DB_PRIORITIES[fields.priority],
      dueDate: fields.due,
      tags: extractTaskTags(description),
      taskId: parsed.legacyId,
      createdAtInline: fields.created,
      completedAtInline: fields.done ?? fields.cancelled,
    })
  }
  return tasks
}

const forwardSlashes = (path: string) => path.replaceAll('\\', '/')

export function isKanbanBoardPath(path: string): boolean {
  return /(?:^|\/)_kanban\//.test(forwardSlashes(path))
}

/** True when a folder on the way to the note, at any depth, bears one of the names. */
export function isInExcludedFolder(
  path: string,
  { folders, templates }: Pick<TaskExclusionSettings, 'folders' | 'templates'>,
): boolean {
  if (templates && isBelow(forwardSlashes(path), templates)) return true
  if (folders.length === 0) return false
  const names = new Set(folders.map((folder) => folder.toLowerCase()))
  return forwardSlashes(path)
    .split('/')
    .filter(Boolean)
    .slice(0, -1)
    .some((segment) => names.has(segment.toLowerCase()))
}

const DEFAULT_TASK_EXCLUDED_FOLDERS = 'Templates'
const DEFAULT_TEMPLATES_FOLDER = 'Templates - Yorv'

/** Reads both settings; a value of the wrong kind excludes nothing. */
export function taskExclusionOf(
  settings: Record<string, unknown>,
  vaultPath: string | null = null,
): TaskExclusionSettings {
  const folders = settings['files.taskExcludedFolders'] ?? DEFAULT_TASK_EXCLUDED_FOLDERS
  const globalFilter = settings['tasks.globalFilter']
  const templates = String(settings['files.templatesFolder'] ?? DEFAULT_TEMPLATES_FOLDER)
    .split('/')
    .filter((name) => name.trim() && name !== '.')
    .join('/')
  return {
    templates: vaultPath && templates ? `${forwardSlashes(vaultPath)}/${templates}` : '',
    folders:
      typeof folders === 'string'
        ? folders
            .split(',')
            .map((name) => name.trim())
            .filter(Boolean)
        : [],
    globalFilter: typeof globalFilter === 'string' ? globalFilter.trim() : '',
  }
}

/**
 * The tasks of a note that may have some: none in excluded folders, none on Kanban boards, which keep their own, and none
 * in drawings and on other boards, which would not show that one is done.
 */
export function parseTasksOfNote(text: string, path: string, exclusion: TaskExclusionSettings): ParsedNoteTask[] {
  if (isInExcludedFolder(path, exclusion) || isKanbanBoardPath(path) || isDrawingPath(path) || isBoardPath(path))
    return []
  return parseNoteTaskLines(text, exclusion)
}

export function isAlwaysAutoTrack(path: string): boolean {
  return /(?:^|\/)\.yorv\/inbox\.md$/.test(forwardSlashes(path)) || isKanbanBoardPath(path)
}

export function mapTaskStatusToDbStatus(status: string): DbTaskStatus {
  return status === 'in_progress' || status === 'done' || status === 'migrated' || status === 'cancelled'
    ? status
    : 'open'
}

export function statusToMarkdownCheckbox(status: string): '- [ ]' | '- [/]' | '- [x]' | '- [>]' {
  if (status === 'in_progress') return '- [/]'
  if (status === 'done') return '- [x]'
  return status === 'migrated' ? '- [>]' : '- [ ]'
}

/** The checkbox symbol that stands for a row's status. */
export const TASK_STATUS_SYMBOLS: Record<DbTaskStatus, string> = {
  open: ' ',
  in_progress: '/',
  done: 'x',
  cancelled: '-',
  migrated: '>',
  archived: ' ',
  orphaned: ' ',
}
