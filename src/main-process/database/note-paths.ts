import { isBelow, noteBaseName, pathBelow } from '#shared/paths/index.ts'
import { forgetAnswersFrom, moveAnswerSources } from './answer-sources.ts'
import { eraseDeletedWords, wantWordsErased } from './erase-words.ts'
import { beginFullTextMove, deleteFullTextWithin, finishFullTextMove, nextTurn } from './full-text-moves.ts'
import { getTransactionScope } from './index-scope.ts'
import { forgetParkedText, moveParkedRows } from './parked-paths.ts'
import { moved, within } from './path-ranges.ts'
import { columnExists } from './schema-version.ts'
import type { Connection } from './types.ts'
import { takeFromKeptVaults, taskTablesWith } from './vault-tables.ts'
import { wantFileWrittenAnew } from './write-file-anew.ts'

type PathColumn = readonly [table: string, column: string]

/** Rows that are made from a note's text. */
const DERIVED: PathColumn[] = [
  ['backlinks', 'source_path'],
  ['note_tags', 'note_path'],
  ['auto_tags', 'note_path'],
  ['action_items', 'note_path'],
  ['note_summaries', 'note_path'],
  ['note_chunks', 'note_path'],
  ['outdated_chunks', 'note_path'],
]

/** Columns of other tables with the path of a note, or of a file or folder that moves with it. */
const ATTACHED: PathColumn[] = [
  ['backlinks', 'target_path'],
  ['note_attachments', 'note_path'],
  ['note_attachments', 'file_path'],
  ['waiting_attachments', 'note_path'],
  ['waiting_attachments', 'file_path'],
  ['audio_recordings', 'note_path'],
  ['audio_recordings', 'file_path'],
  ['voice_insights', 'note_path'],
  ['event_note_links', 'note_path'],
  ['kanban_task_order', 'note_path'],
  ['kanban_boards', 'note_path'],
  ['scratchpad_entries', 'promoted_to'],
  ['inbox_captures', 'promoted_note_path'],
  ['ask_brain_chats', 'folder_scope'],
]

const COPIED_COLUMNS = `created, modified, indexed_modified, quick_capture, lifecycle_override, bucket, intent, state,
  confidence, summary, last_analyzed, activated`

const COPY_NOTES = `
  INSERT INTO notes (path, title, ${COPIED_COLUMNS})
  SELECT ${moved('path')}, iif(path = @old AND title = @oldTitle, @newTitle, title), ${COPIED_COLUMNS}
  FROM notes WHERE ${within('path')}
  ON CONFLICT (path) DO UPDATE SET
    created = excluded.created,
    indexed_modified = excluded.indexed_modified,
    quick_capture = excluded.quick_capture,
    lifecycle_override = coalesce(excluded.lifecycle_override, lifecycle_override),
    activated = coalesce(excluded.activated, activated),
    bucket = excluded.bucket`

export interface MoveNotePathsOptions {
  /** False when the file is being encrypted: nothing made from its text may stay in the database. */
  keepText?: boolean
  /** The folder below which sync names the file; needed to forget its text. */
  vault?: string | null
  /** Runs in the same transaction. */
  store?(): void
}

/**
 * Gives a renamed or moved file or folder, with everything below it, its new path in every table, in one transaction.
 * Call it before anything removes the rows of the old path: pins, decisions, recordings and attachments stand nowhere
 * else. Both are note paths (absolute, with forward slashes). A second call for the same move finds nothing to do.
 */
export async function moveNotePaths(
  connection: Connection,
  oldPath: string,
  newPath: string,
  { keepText = true, vault, store }: MoveNotePathsOptions = {},
): Promise<void> {
  if (oldPath === newPath) return
  const existing = (columns: PathColumn[]) => columns.filter((column) => columnExists(connection, ...column))
  const run = (sql: string, params: object) => connection.prepare(sql).run(params).changes

  const textFollows = await getTransactionScope(connection).transaction(async () => {
    if (!keepText) forgetAuditDetails(connection, oldPath)
    takeFromKeptVaults(connection, oldPath)
    if (!keepText) {
      forgetAnswersFrom(connection, oldPath)
      forgetParkedText(connection, oldPath)
      deleteFullTextWithin(connection, oldPath)
      for (const [table, column] of existing([
        ...DERIVED,
        ['waiting_attachments', 'note_path'],
        ['voice_insights', 'note_path'],
        ['kanban_boards', 'note_path'],
      ])) {
        run(`DELETE FROM ${table} WHERE ${within(column!)}`, { old: oldPath })
      }
      run(`UPDATE audio_recordings SET transcript_text = NULL WHERE ${within('note_path')}`, { old: oldPath })
      if (vault && isBelow(oldPath, vault)) {
        run(`UPDATE sync_state SET ancestor_content = NULL WHERE ${within('file_path')}`, {
          old: `/${pathBelow(oldPath, vault)}`,
        })
      }
      connection.exec('DELETE FROM tags WHERE NOT EXISTS (SELECT 1 FROM note_tags WHERE tag_id = tags.id)')
      wantWordsErased(connection)
      wantFileWrittenAnew(connection)
    }
    const titles = { oldTitle: noteBaseName(oldPath), newTitle: noteBaseName(newPath) }
    const copied = run(COPY_NOTES, { old: oldPath, new: newPath, ...titles })
    for (const [table, column] of existing(DERIVED)) {
      // An earlier file of that name may have left rows, which would mix with the moved ones.
      if (copied > 0) run(`DELETE FROM ${table} WHERE ${column} = ?`, [newPath])
    }
    for (const [table, column] of existing([...DERIVED, ...ATTACHED])) {
      run(`UPDATE OR REPLACE ${table} SET ${column} = ${moved(column)} WHERE ${within(column)}`, {
        old: oldPath,
        new: newPath,
      })
      await nextTurn()
    }
    moveAnswerSources(connection, oldPath, newPath)
    moveParkedRows(connection, oldPath, newPath)
    run(`DELETE FROM notes WHERE ${within('path')}`, { old: oldPath })
    store?.()
    return beginFullTextMove(connection, oldPath, newPath)
  })
  if (!keepText) {
    eraseDeletedWords(connection).catch((error) =>
      console.error('[Database] Could not erase the words of an encrypted note:', error),
    )
  }
  if (!textFollows) return
  finishFullTextMove(connection, oldPath).catch((error) =>
    console.error('[Database] Could not move the full text of a folder:', error),
  )
}

/** The log keeps the parameters of statements, and with them texts of tasks and links. */
function forgetAuditDetails(connection: Connection, path: string): void {
  const tasks = taskTablesWith(connection, path).map((table) => `SELECT id FROM ${table} WHERE ${within('note_path')}`)
  connection
    .prepare(
      `UPDATE audit_log SET details = NULL
      WHERE instr(details, @quoted) OR row_id IN (${tasks.join(' UNION ALL ')})`,
    )
    .run({ old: path, quoted: JSON.stringify(path).slice(0, -1) })
}
