import type { SqlValue } from '#shared/channels/index.ts'
import { LONG_READ } from '#shared/database/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import type { ActionItem, ListedActionItem } from '#shared/tasks/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'

export interface TaskQuery {
  status?: readonly string[]
  checked?: 0 | 1
  notePath?: string
  excludeOrphaned?: boolean
  /** Without it, tasks are ordered by priority, newer ones first. */
  orderBy?: 'priority' | 'completed' | 'updated' | 'created'
  orderDir?: 'asc' | 'desc'
  limit?: number
  offset?: number
}

type Db = Pick<RuntimeDatabase, 'query' | 'run'>

const LISTED = "SELECT *, CAST(julianday('now') - julianday(created_at) AS INTEGER) AS days_open FROM action_items"
const OPEN = "checked = 0 AND status IN ('open', 'in_progress')"
const BY_PRIORITY = `CASE priority WHEN 'urgent' THEN 0 WHEN 'high' THEN 1 WHEN 'medium' THEN 2 WHEN 'low' THEN 3 ELSE 4 END,
  created_at DESC`

function orderOf({ orderBy, orderDir = 'desc' }: TaskQuery): string {
  const direction = orderDir === 'asc' ? 'ASC' : 'DESC'
  if (orderBy === 'completed') return `completed_at ${direction}, updated_at DESC`
  if (orderBy === 'updated' || orderBy === 'created') return `${orderBy}_at ${direction}`
  return BY_PRIORITY
}

const LEGACY_INBOX = '.yorv/inbox.md'

/** The rows that mirror the vault's task lines, and those of boards. */
export const taskRepository = {
  query(db: Db, options: TaskQuery = {}): Promise<ListedActionItem[]> {
    const { status = [], checked, notePath, excludeOrphaned = true, limit, offset } = options
    const conditions: string[] = []
    const values: SqlValue[] = []
    const add = (condition: string, ...given: SqlValue[]) => {
      conditions.push(condition)
      values.push(...given)
    }
    if (status.length) add(`status IN (${status.map(() => '?').join(',')})`, ...status)
    if (checked !== undefined) add('checked = ?', checked)
    if (notePath !== undefined) add('note_path = ?', notePath)
    if (excludeOrphaned) add("status <> 'orphaned'")
    let sql = notePath === undefined ? `${LONG_READ} ${LISTED}` : LISTED
    if (conditions.length) sql += ` WHERE ${conditions.join(' AND ')}`
    sql += ` ORDER BY ${orderOf(options)}`
    if (limit) {
      sql += ' LIMIT ? OFFSET ?'
      values.push(limit, offset ?? 0)
    }
    return db.query(sql, values)
  },

  async find(db: Db, id: string): Promise<ActionItem | null> {
    const [row] = await db.query<ActionItem>('SELECT * FROM action_items WHERE id = ?', [id])
    return row ?? null
  },
  hasMoreThan: async (db: Db, count: number): Promise<boolean> =>
    (await db.query('SELECT 1 FROM action_items LIMIT 1 OFFSET ?', [count])).length > 0,
  forNote: (db: Db, notePath: string) =>
    db.query<ListedActionItem>(`${LISTED} WHERE note_path = ? AND status <> 'orphaned' ORDER BY line_number`, [
      notePath,
    ]),
  // Due dates are local dates, but SQLite's own functions return UTC.
  overdue: (db: Db, today = todayDateString()) =>
    db.query<ListedActionItem>(`${LONG_READ} ${LISTED} WHERE due_date < ? AND ${OPEN} ORDER BY due_date`, [today]),
  dueToday: (db: Db, today = todayDateString()) =>
    db.query<ListedActionItem>(`${LONG_READ} ${LISTED} WHERE due_date = ? AND ${OPEN} ORDER BY priority`, [today]),

  async updateTags(db: Db, id: string, tags: readonly string[]): Promise<void> {
    await db.run('UPDATE action_items SET tags = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?', [
      JSON.stringify(tags),
      id,
    ])
  },
  async archive(db: Db, id: string): Promise<boolean> {
    const sql = "UPDATE action_items SET status = 'archived', updated_at = CURRENT_TIMESTAMP WHERE id = ?"
    return (await db.run(sql, [id])).changes > 0
  },
  async archiveAll(db: Db): Promise<number> {
    const sql = `UPDATE action_items SET status = 'archived', updated_at = CURRENT_TIMESTAMP WHERE ${OPEN}`
    return (await db.run(sql)).changes
  },
  async destroy(db: Db, id: string): Promise<void> {
    await db.run('DELETE FROM action_items WHERE id = ?', [id])
  },
  async markMigrated(db: Db, id: string): Promise<void> {
    const sql = "UPDATE action_items SET status = 'migrated', checked = 1, updated_at = CURRENT_TIMESTAMP WHERE id = ?"
    await db.run(sql, [id])
  },
  async setFileMtime(db: Db, notePath: string, modified: number): Promise<void> {
    await db.run('UPDATE action_items SET file_mtime_at_write = ? WHERE note_path = ?', [modified, notePath])
  },
  async ensureInboxNote(db: Db): Promise<void> {
    const now = Date.now()
    const sql = `INSERT INTO notes (path, title, created, modified, bucket) VALUES (?, 'Task Inbox', ?, ?, 'inbox')
      ON CONFLICT (path) DO UPDATE SET modified = excluded.modified, bucket = excluded.bucket`
    await db.run(sql, [LEGACY_INBOX, now, now])
  },

  /** Tasks that were captured before tasks lived in notes. */
  legacyInbox: (db: Db) =>
    db.query<ActionItem>(
      `${LONG_READ} SELECT * FROM action_items
        WHERE note_path IN (SELECT note_path FROM action_items WHERE note_path LIKE '%${LEGACY_INBOX}')
        AND COALESCE(line_number, 0) = 0 AND COALESCE(source_type, 'note') <> 'board' ORDER BY rowid`,
    ),
}
