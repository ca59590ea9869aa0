import { cleanTaskText } from '#shared/markdown/index.ts'
import { createIndex } from './indexes.ts'
import { addColumnIfMissing, tableExists } from './schema-version.ts'
import { DELETION_EVIDENCE_COLUMNS } from './tables.ts'
import type { Connection } from './types.ts'

type Columns = readonly (readonly [name: string, definition: string])[]

const NOTES_COLUMNS: Columns = [
  ['quick_capture', 'INTEGER DEFAULT 0'],
  ['lifecycle_override', 'TEXT DEFAULT NULL'],
  ['bucket', 'TEXT DEFAULT NULL'],
  ['intent', 'TEXT'],
  ['state', "TEXT DEFAULT 'Active'"],
  ['confidence', 'REAL'],
  ['summary', 'TEXT'],
  ['last_analyzed', 'INTEGER'],
  ['indexed_modified', 'INTEGER'],
  ['activated', 'INTEGER'],
]

const ACTION_ITEMS_COLUMNS: Columns = [
  ['tags', "TEXT DEFAULT '[]'"],
  ['source', "TEXT DEFAULT 'markdown'"],
  ['source_type', "TEXT DEFAULT 'note'"],
  ['synced_at', 'INTEGER DEFAULT NULL'],
  ['task_id', 'TEXT DEFAULT NULL'],
  ['clean_text', 'TEXT DEFAULT NULL'],
  ['file_mtime_at_write', 'INTEGER'],
]

const SYNC_STATE_COLUMNS: Columns = [
  ['vault_id', "TEXT NOT NULL DEFAULT ''"],
  ['wrapped_dek', 'BLOB'],
  ['ancestor_content', 'BLOB'],
  ['remote_head', 'TEXT'],
]

const AUDIO_RECORDINGS_COLUMNS: Columns = [
  ['transcript_attempt_count', 'INTEGER NOT NULL DEFAULT 0'],
  ['transcript_started_at', 'INTEGER'],
  ['transcript_updated_at', 'INTEGER'],
  ['transcript_text', 'TEXT'],
]

const CONFLICT_JOURNAL_COLUMNS: Columns = [
  ['attempt_id', "TEXT NOT NULL DEFAULT ''"],
  ['review_required', 'INTEGER NOT NULL DEFAULT 0 CHECK (review_required IN (0, 1))'],
  ['review_reason', 'TEXT'],
]

function addColumns(connection: Connection, table: string, columns: Columns): void {
  if (!tableExists(connection, table)) return
  for (const [column, definition] of columns) addColumnIfMissing(connection, table, column, definition)
}

/** Adds what tables made by older versions lack; the indexes need these columns. */
export function upgradeLegacyColumns(connection: Connection): void {
  addColumns(connection, 'notes', NOTES_COLUMNS)
  upgradeActionItemColumns(connection)
  addColumns(connection, 'sync_state', SYNC_STATE_COLUMNS)
  addColumns(connection, 'sync_queue', [['vault_id', "TEXT NOT NULL DEFAULT ''"]])
  addColumns(connection, 'audio_recordings', AUDIO_RECORDINGS_COLUMNS)
  addColumns(connection, 'sync_deletion_decisions', DELETION_EVIDENCE_COLUMNS)
  addColumns(connection, 'sync_conflict_resolution_journal', CONFLICT_JOURNAL_COLUMNS)
  addColumns(connection, 'ask_brain_messages', [['cut', 'TEXT']])
  addColumns(connection, 'inbox_captures', [['note_path', 'TEXT']])
  addColumns(connection, 'foundation_note_projection', [['archived_json', 'TEXT']])
}

function upgradeActionItemColumns(connection: Connection): void {
  if (!tableExists(connection, 'action_items')) return
  addColumns(connection, 'action_items', ACTION_ITEMS_COLUMNS)
  // Older files hold this index as a unique one, which copied task lines would violate.
  const indexes = connection.pragma('index_list(action_items)') as { name: string; unique: number }[]
  if (indexes.some(({ name, unique }) => name === 'idx_action_items_task_id' && unique)) {
    connection.exec('DROP INDEX idx_action_items_task_id')
  }
  backfillTaskIds(connection)
  connection.exec(createIndex('idx_action_items_task_id'))
}

interface TaskRow {
  id: string
  text: string
  clean_text: string | null
}

const UNFINISHED = "(clean_text IS NULL OR instr(text, '@task:'))"

/**
 * Gives task rows the id of their marker. Two rows with the same marker get it only once. Passes over rows that can only
 * get the text they have: working it out for 100,000 tasks takes a second.
 */
function backfillTaskIds(connection: Connection): void {
  // Empty as a rule; without it, every start would read all tasks.
  connection.exec(
    `CREATE INDEX IF NOT EXISTS unfinished_tasks ON action_items(id) WHERE task_id IS NULL AND ${UNFINISHED}`,
  )
  const rows = connection
    .prepare(
      `SELECT id, text, clean_text FROM action_items INDEXED BY unfinished_tasks
      WHERE task_id IS NULL AND ${UNFINISHED} AND status IS NOT 'orphaned' ORDER BY id`,
    )
    .all() as TaskRow[]
  if (rows.length === 0) return
  const taken = new Set(connection.prepare('SELECT task_id FROM action_items WHERE task_id IS NOT NULL').pluck().all())
  const update = connection.prepare('UPDATE action_items SET task_id = ?, clean_text = ? WHERE id = ?')
  connection.transaction(() => {
    for (const { id, text, clean_text: stored } of rows) {
      const marker = /@task:([A-Za-z0-9]{8})/.exec(text)?.[1]
      const taskId = marker && !taken.has(marker) ? marker : null
      if (taskId) taken.add(taskId)
      const cleanText = cleanTaskText(text)
      if (taskId || cleanText !== stored) update.run(taskId, cleanText, id)
    }
  })()
}
