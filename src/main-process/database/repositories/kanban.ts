import { cleanTaskText } from '#shared/markdown/index.ts'
import type { Connection } from '../types.ts'

export interface KanbanOrderRow {
  note_path: string
  task_hash: string
  column_status: string
  position: number
  updated_at: string
}

export interface KanbanBoardRow {
  id: string
  note_path: string
  name: string
  color: string
  task_count: number
  created_at: string
  updated_at: string
}

export interface BoardTaskRow {
  id: string
  note_path: string
  content_hash: string
  line_number: number
  text: string
  clean_text: string
  task_id: string | null
  status: string
  checked: number
  created_at: string
  updated_at: string
}

export interface BoardTask {
  id: string
  notePath: string
  contentHash: string
  lineNumber: number
  text: string
  taskId?: string | null
  status: string
}

export interface KanbanBoard {
  id: string
  notePath: string
  name: string
  color: string
  taskCount: number
}

export interface KanbanOrderEntry {
  taskHash: string
  columnStatus: string
  position: number
}

const now = () => new Date().toISOString()

export function createKanbanRepository(connection: Connection) {
  const order = connection.prepare<[string], KanbanOrderRow>(
    'SELECT * FROM kanban_task_order WHERE note_path = ? ORDER BY position',
  )
  const place = connection.prepare<[string, string, string, number, string]>(`
    INSERT INTO kanban_task_order (note_path, task_hash, column_status, position, updated_at) VALUES (?, ?, ?, ?, ?)
    ON CONFLICT (note_path, task_hash) DO UPDATE SET
      column_status = excluded.column_status, position = excluded.position, updated_at = excluded.updated_at`)
  const removeOrder = connection.prepare<[string]>('DELETE FROM kanban_task_order WHERE note_path = ?')

  const boards = connection.prepare<[], KanbanBoardRow>('SELECT * FROM kanban_boards ORDER BY updated_at DESC')
  const boardByPath = connection.prepare<[string], KanbanBoardRow>('SELECT * FROM kanban_boards WHERE note_path = ?')
  const boardById = connection.prepare<[string], KanbanBoardRow>('SELECT * FROM kanban_boards WHERE id = ?')
  const upsertBoard = connection.prepare<[KanbanBoard & { now: string }]>(`
    INSERT INTO kanban_boards (id, note_path, name, color, task_count, created_at, updated_at)
    VALUES (@id, @notePath, @name, @color, @taskCount, @now, @now)
    ON CONFLICT (note_path) DO UPDATE SET
      name = excluded.name, color = excluded.color, task_count = excluded.task_count, updated_at = excluded.updated_at`)
  const updateBoard = connection.prepare<[string, string, number, string, string]>(
    'UPDATE kanban_boards SET name = ?, color = ?, task_count = ?, updated_at = ? WHERE note_path = ?',
  )
  const removeBoard = connection.prepare<[string]>('DELETE FROM kanban_boards WHERE note_path = ?')

  const boardTasks = connection.prepare<[string], BoardTaskRow>(
    "SELECT * FROM action_items WHERE note_path = ? AND source_type = 'board' ORDER BY line_number",
  )
  const upsertTask = connection.prepare<[Record<string, string | number | null>]>(`
    INSERT INTO action_items
      (id, note_path, content_hash, line_number, text, clean_text, task_id, status, checked, source_type,
       created_at, updated_at)
    VALUES
      (@id, @notePath, @contentHash, @lineNumber, @text, @cleanText, @taskId, @status, @checked, 'board', @now, @now)
    ON CONFLICT (id) DO UPDATE SET
      text = excluded.text, clean_text = excluded.clean_text, status = excluded.status, checked = excluded.checked,
      line_number = excluded.line_number, updated_at = excluded.updated_at,
      task_id = coalesce(excluded.task_id, task_id)`)
  const removeTask = connection.prepare<[string]>("DELETE FROM action_items WHERE id = ? AND source_type = 'board'")
  const removeTasks = connection.prepare<[string]>(
    "DELETE FROM action_items WHERE note_path = ? AND source_type = 'board'",
  )

  const setKanbanTaskOrder = connection.transaction((notePath: string, entries: readonly KanbanOrderEntry[]) => {
    const time = now()
    for (const { taskHash, columnStatus, position } of entries) {
      place.run(notePath, taskHash, columnStatus, position, time)
    }
  })

  return {
    getKanbanOrderForNote: (notePath: string): KanbanOrderRow[] => order.all(notePath),
    setKanbanTaskOrder: (notePath: string, entries: readonly KanbanOrderEntry[]): void =>
      setKanbanTaskOrder(notePath, entries),
    deleteKanbanOrderForNote: (notePath: string): void => void removeOrder.run(notePath),

    getAllKanbanBoards: (): KanbanBoardRow[] => boards.all(),
    getKanbanBoardByPath: (notePath: string): KanbanBoardRow | null => boardByPath.get(notePath) ?? null,
    getKanbanBoardById: (id: string): KanbanBoardRow | null => boardById.get(id) ?? null,
    upsertKanbanBoard: (board: KanbanBoard): void => void upsertBoard.run({ ...board, now: now() }),
    updateKanbanBoardMeta: (notePath: string, name: string, color: string, taskCount: number): void =>
      void updateBoard.run(name, color, taskCount, now(), notePath),
    deleteKanbanBoard: (notePath: string): void => void removeBoard.run(notePath),

    getBoardActionItems: (notePath: string): BoardTaskRow[] => boardTasks.all(notePath),
    upsertBoardTask: ({ taskId = null, ...task }: BoardTask): void =>
      void upsertTask.run({
        ...task,
        taskId,
        cleanText: cleanTaskText(task.text),
        checked: task.status === 'done' ? 1 : 0,
        now: now(),
      }),
    deleteBoardTask: (id: string): void => void removeTask.run(id),
    deleteBoardTasksForNote: (notePath: string): void => void removeTasks.run(notePath),
  }
}
