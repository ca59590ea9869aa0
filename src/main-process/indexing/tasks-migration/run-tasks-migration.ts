import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { isAbsolute, join, relative } from 'node:path'
import { isAlwaysAutoTrack, parseTaskLine, taskTextOf } from '#shared/markdown/index.ts'
import { forwardSlashPath } from '#shared/paths/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import { TASKS_MIGRATION_DONE } from '../../database/index.ts'
import { createLocalFileSystem, keepTurnShort, withLockedFileAccess } from '../../vault/files/index.ts'
import { newTaskId, parseEmbeddedTaskLine, serializeTaskLine } from './embedded-task-line.ts'
import { ensureTasksFrontMatter } from './tasks-front-matter.ts'

type ListTasks = (limit: number) => ActionItem[]

export interface TasksV2MigrationDeps {
  vaultPath: string
  getOpenActionItems: ListTasks
  getCompletedActionItems: ListTasks
  getArchivedActionItems?: ListTasks
  getPreference(key: string): unknown
  setPreference(key: string, value: unknown): Promise<void> | void
  /** Relative to the vault or absolute. */
  getDailyNotesFolder?(): string | null
  log?(message: string): void
}

export interface MigrationResult {
  skipped: boolean
  reason?: 'already-done'
  filesTouched: number
  tasksMigrated: number
  plainSkipped: number
  backupPath: string | null
}

const MOST_ROWS = 50_000

const files = createLocalFileSystem()

/** A checklist item that is meant as a task; the others stay plain. */
function hasIntentSignal(row: ActionItem): boolean {
  return Boolean(
    row.priority ||
    row.due_date ||
    row.status === 'in_progress' ||
    row.status === 'done' ||
    row.completed_at ||
    isAlwaysAutoTrack(row.note_path),
  )
}

/** Written back, text of another encoding would lose every letter that is not ASCII. */
function readText(path: string): string {
  const bytes = readFileSync(path)
  const text = bytes.toString('utf8')
  if (!Buffer.from(text).equals(bytes)) throw new Error('The file is not UTF-8 text')
  return text
}

/** Said with today's marks, such as 📅: the older words beside them would say everything twice. */
function isInCurrentForm(
  line: string,
  older: { priority: unknown; dueDate: unknown; createdAt: unknown; completedAt: unknown },
) {
  const fields = parseTaskLine(line)?.fields
  const says =
    fields && Object.values(fields).some((value) => (Array.isArray(value) ? value.length > 0 : value !== null))
  return says && !older.priority && !older.dueDate && !older.createdAt && !older.completedAt
}

/** The row's line in the form that carries an id; null when it no longer holds the row's task or has an id already. */
function migrateLine(line: string, row: ActionItem): string | null {
  const parsed = parseEmbeddedTaskLine(line)
  if (!parsed || parsed.id || taskTextOf(line) !== row.text) return null
  if (isInCurrentForm(line, parsed)) return null
  const isDone = row.status === 'done' || row.checked === 1
  const migrated = serializeTaskLine({
    ...parsed,
    id: newTaskId(),
    status: row.status === 'in_progress' ? 'in_progress' : isDone ? 'done' : 'open',
    priority: row.priority ?? parsed.priority,
    // What the line says itself may be more exact than what its row can hold.
    dueDate: parsed.dueDate ?? row.due_date,
    createdAt: parsed.createdAt ?? row.created_at?.slice(0, 10),
    completedAt: parsed.completedAt ?? row.completed_at?.slice(0, 10),
  })
  return line.endsWith('\r') ? `${migrated}\r` : migrated
}

/**
 * Gives the tasks of older vaults an id in their lines, once for an index. Every line is written to a backup file
 * before it changes. Each note is locked for itself: with many, a save of one would wait for minutes.
 */
export async function runTasksV2Migration(deps: TasksV2MigrationDeps): Promise<MigrationResult> {
  const log = deps.log ?? ((message) => console.log(`[migrate-tasks-v2] ${message}`))
  const nothing = { filesTouched: 0, tasksMigrated: 0, plainSkipped: 0, backupPath: null }
  if ([true, 'true', '1'].includes(deps.getPreference(TASKS_MIGRATION_DONE) as string)) {
    return { skipped: true, reason: 'already-done', ...nothing }
  }
  const rows = [deps.getOpenActionItems, deps.getCompletedActionItems, deps.getArchivedActionItems].flatMap(
    (list) => list?.(MOST_ROWS) ?? [],
  )
  const candidates = rows.filter(hasIntentSignal)
  log(`scanning ${rows.length} tasks; ${candidates.length} candidates for tagging`)
  const dailyNotesFolder = deps.getDailyNotesFolder?.() || null
  if (candidates.length === 0 && !dailyNotesFolder) {
    await deps.setPreference(TASKS_MIGRATION_DONE, true)
    return { skipped: false, ...nothing }
  }

  const inVault = (path: string) => (isAbsolute(path) ? path : join(deps.vaultPath, path))
  const stamp = new Date().toISOString().replace(/[:.]/g, '-')
  const backupPath = join(deps.vaultPath, '.yorv', `migration-backup-${stamp}.jsonl`)
  mkdirSync(join(deps.vaultPath, '.yorv'), { recursive: true })
  appendFileSync(backupPath, '')
  const backUp = (entries: object[]) =>
    appendFileSync(backupPath, entries.map((entry) => `${JSON.stringify(entry)}\n`).join(''))

  let filesTouched = 0
  let tasksMigrated = 0

  async function migrateNote(notePath: string, tasks: readonly ActionItem[]): Promise<void> {
    const path = inVault(notePath)
    if (!existsSync(path)) return log(`file missing, skipping: ${path}`)
    let lines: string[]
    try {
      lines = readText(path).split('\n')
    } catch (error) {
      return log(`read failed, skipping: ${path}: ${error}`)
    }
    const backup: object[] = []
    for (const row of tasks) {
      const lineNumber = row.line_number
      const originalLine = lineNumber ? lines[lineNumber - 1] : undefined
      const migrated = originalLine === undefined ? null : migrateLine(originalLine, row)
      if (migrated === null) continue
      backup.push({ path: notePath, lineNumber, originalLine })
      lines[lineNumber! - 1] = migrated
    }
    if (backup.length === 0) return
    backUp(backup)
    try {
      await files.writeFile(path, lines.join('\n'))
      tasksMigrated += backup.length
      filesTouched++
    } catch (error) {
      log(`write failed: ${path}: ${error}`)
    }
  }

  async function markDailyNote(folder: string, name: string): Promise<void> {
    const path = join(folder, name)
    try {
      const text = readText(path)
      const marked = ensureTasksFrontMatter(text)
      if (marked === text) return
      const originalLine = text.split('\n', 1)[0]
      const notePath = forwardSlashPath(relative(deps.vaultPath, path))
      backUp([{ path: notePath, lineNumber: 0, originalLine, op: 'add-frontmatter' }])
      await files.writeFile(path, marked)
      filesTouched++
    } catch (error) {
      log(`daily-note frontmatter write failed: ${name}: ${error}`)
    }
  }

  for (const [notePath, tasks] of groupByNote(candidates)) {
    await keepTurnShort()
    await withLockedFileAccess([inVault(notePath)], () => migrateNote(notePath, tasks))
  }
  if (dailyNotesFolder && existsSync(inVault(dailyNotesFolder))) {
    try {
      const folder = inVault(dailyNotesFolder)
      for (const entry of readdirSync(folder, { withFileTypes: true })) {
        const { name } = entry
        // Links can lead to files that are no notes, or that never end.
        if (!entry.isFile() || !name.endsWith('.md')) continue
        await keepTurnShort()
        await withLockedFileAccess([join(folder, name)], () => markDailyNote(folder, name))
      }
    } catch (error) {
      log(`daily-notes folder scan failed: ${error}`)
    }
  }

  await deps.setPreference(TASKS_MIGRATION_DONE, true)
  const plainSkipped = rows.length - candidates.length
  log(
    `migration complete: ${filesTouched} files touched, ${tasksMigrated} tasks tagged, ` +
      `${plainSkipped} plain checklists left untouched. Backup: ${backupPath}`,
  )
  return { skipped: false, filesTouched, tasksMigrated, plainSkipped, backupPath }
}

function groupByNote(rows: readonly ActionItem[]): Map<string, ActionItem[]> {
  const groups = new Map<string, ActionItem[]>()
  for (const row of rows) {
    const group = groups.get(row.note_path)
    if (group) group.push(row)
    else groups.set(row.note_path, [row])
  }
  return groups
}
