import { cleanTaskText } from '#shared/markdown/index.ts'
import type { SqlValue } from '#shared/channels/index.ts'
import type { KanbanTask } from '#shared/notes/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import type { BatchStatement, RuntimeDatabase } from '../runtime/database.ts'
import { BOARD_COLUMN_STATUS } from './board-file.ts'
import type { KanbanOrderEntry, KanbanOrderRow } from './order-sidecar.ts'

export interface KanbanBoardRow {
  id: string
  note_path: string
  name: string
  color: string
  task_count: number
  created_at: string
  updated_at: string
}

export interface BoardRecord {
  id: string
  notePath: string
  name: string
  color: string
  taskCount: number
}

const UPSERT_BOARD = `
  INSERT INTO kanban_boards (id, note_path, name, color, task_count, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (note_path) DO UPDATE SET
    name = excluded.name, color = excluded.color, task_count = excluded.task_count, updated_at = excluded.updated_at`

// The cards of a copied board have the ids of the first one; its rows must not follow the copy.
const UPSERT_TASK = `
  INSERT INTO action_items
    (id, note_path, content_hash, line_number, text, clean_text, status, checked, source_type, created_at, updated_at)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'board', ?, ?)
  ON CONFLICT (id) DO UPDATE SET
    line_number = excluded.line_number, text = excluded.text, clean_text = excluded.clean_text,
    status = excluded.status, checked = excluded.checked, updated_at = excluded.updated_at
  WHERE note_path = excluded.note_path AND source_type = 'board'`

const SET_ORDER = `
  INSERT INTO kanban_task_order (note_path, task_hash, column_status, position, updated_at) VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (note_path, task_hash) DO UPDATE SET
    column_status = excluded.column_status, position = excluded.position, updated_at = excluded.updated_at`

const run = (sql: string, params: SqlValue[]): BatchStatement => ({ kind: 'run', sql, params })
const now = () => new Date().toISOString()

/** The index's rows of boards, of their cards, and of the order of notes' cards. */
export const kanbanRepository = {
  getOrder: (db: RuntimeDatabase, notePath: string): Promise<KanbanOrderRow[]> =>
    db.query('SELECT * FROM kanban_task_order WHERE note_path = ? ORDER BY position', [notePath]),

  async setOrder(db: RuntimeDatabase, notePath: string, entries: readonly KanbanOrderEntry[]): Promise<void> {
    const time = now()
    await db.batch(
      entries.map(({ taskHash, columnStatus, position }) =>
        run(SET_ORDER, [notePath, taskHash, columnStatus, position, time]),
      ),
    )
  },

  listBoards: (db: RuntimeDatabase): Promise<KanbanBoardRow[]> =>
    db.query('SELECT * FROM kanban_boards ORDER BY updated_at DESC'),

  async findBoardByPath(db: RuntimeDatabase, notePath: string): Promise<KanbanBoardRow | null> {
    const [row] = await db.query<KanbanBoardRow>('SELECT * FROM kanban_boards WHERE note_path = ?', [notePath])
    return row ?? null
  },

  async upsertBoard(db: RuntimeDatabase, { id, notePath, name, color, taskCount }: BoardRecord): Promise<void> {
    const time = now()
    await db.run(UPSERT_BOARD, [id, notePath, name, color, taskCount, time, time])
  },

  /** Deletes everything that the index contains about a board. */
  async deleteBoard(db: RuntimeDatabase, notePath: string): Promise<void> {
    await db.batch([
      run('DELETE FROM kanban_boards WHERE note_path = ?', [notePath]),
      run("DELETE FROM action_items WHERE note_path = ? AND source_type = 'board'", [notePath]),
      run('DELETE FROM kanban_task_order WHERE note_path = ?', [notePath]),
    ])
  },

  getBoardActionItems: (db: RuntimeDatabase, notePath: string): Promise<ActionItem[]> =>
    db.query("SELECT * FROM action_items WHERE note_path = ? AND source_type = 'board' ORDER BY line_number", [
      notePath,
    ]),

  /** Writes one row for each card. Returns the rows that changed, with null for deleted ones. */
  async syncBoardTasks(
    db: RuntimeDatabase,
    notePath: string,
    cards: readonly KanbanTask[],
  ): Promise<Map<string, ActionItem | null>> {
    const known = new Map((await kanbanRepository.getBoardActionItems(db, notePath)).map((row) => [row.id, row]))
    const time = now()
    const changed = new Map<string, ActionItem | null>()
    const statements: BatchStatement[] = []
    const ids = new Set(cards.map(({ id }) => id))
    for (const id of known.keys()) {
      if (ids.has(id)) continue
      changed.set(id, null)
      statements.push(run("DELETE FROM action_items WHERE id = ? AND source_type = 'board'", [id]))
    }
    for (const { id, text, column, position } of cards) {
      const status = BOARD_COLUMN_STATUS(column)
      const row = known.get(id)
      if (row && row.text === text && row.status === status && row.line_number === position) continue
      changed.set(id, null)
      const checked = status === 'done' ? 1 : 0
      statements.push(
        run(UPSERT_TASK, [id, notePath, id, position, text, cleanTaskText(text), status, checked, time, time]),
      )
    }
    if (!statements.length) return changed
    await db.batch(statements)
    for (const row of await kanbanRepository.getBoardActionItems(db, notePath))
      if (changed.has(row.id)) changed.set(row.id, row)
    return changed
  },
}
