import { noteBaseName } from '#shared/paths/index.ts'
import { moveAnswerSources } from './answer-sources.ts'
import { keepTurnShort } from '../vault/files/index.ts'
import { beginFullTextMove, finishFullTextMove } from './full-text-moves.ts'
import { getTransactionScope } from './index-scope.ts'
import { moveParkedRows } from './parked-paths.ts'
import { moved, within } from './path-ranges.ts'
import { columnExists } from './schema-version.ts'
import type { Connection } from './types.ts'
import { giveUpVaultOf } from './vault-tables.ts'

export type PathColumn = readonly [table: string, column: string]

/** Rows that are made from a note's text. */
export const DERIVED: PathColumn[] = [
  ['backlinks', 'source_path'],
  ['note_tags', 'note_path'],
  ['auto_tags', 'note_path'],
  ['action_items', 'note_path'],
  ['note_summaries', 'note_path'],
  ['note_chunks', 'note_path'],
  ['outdated_chunks', 'note_path'],
]

/** Columns of other tables with the path of a note, or of a file or folder that moves with it. */
export const ATTACHED: PathColumn[] = [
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
  ['inbox_captures', 'note_path'],
  ['ask_brain_chats', 'folder_scope'],
]

export const COPIED_COLUMNS = `created, modified, indexed_modified, quick_capture, lifecycle_override, bucket, intent, state,
  confidence, summary, last_analyzed, activated`

/** The watcher may have given the new file a row already. */
export const UNLESS_KNOWN = `
  ON CONFLICT (path) DO UPDATE SET
    created = excluded.created,
    indexed_modified = excluded.indexed_modified,
    quick_capture = excluded.quick_capture,
    lifecycle_override = coalesce(excluded.lifecycle_override, lifecycle_override),
    activated = coalesce(excluded.activated, activated),
    bucket = excluded.bucket`

const COPY_NOTES = `
  INSERT INTO notes (path, title, ${COPIED_COLUMNS})
  SELECT ${moved('path')}, iif(path = @old AND title = @oldTitle, @newTitle, title), ${COPIED_COLUMNS}
  FROM notes WHERE ${within('path')}
  ${UNLESS_KNOWN}`

/** Some tables exist only once they are needed. */
export const existingColumns = (connection: Connection, columns: readonly PathColumn[]): PathColumn[] =>
  columns.filter((column) => columnExists(connection, ...column))

export interface MoveNotePathsOptions {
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
  { store }: MoveNotePathsOptions = {},
): Promise<void> {
  if (oldPath === newPath) return
  const run = (sql: string, params: object) => connection.prepare(sql).run(params).changes

  const textFollows = await getTransactionScope(connection).transaction(async () => {
    giveUpVaultOf(connection, oldPath)
    const titles = { oldTitle: noteBaseName(oldPath), newTitle: noteBaseName(newPath) }
    const copied = run(COPY_NOTES, { old: oldPath, new: newPath, ...titles })
    for (const [table, column] of existingColumns(connection, DERIVED)) {
      // An earlier file of that name may have left rows, which would mix with the moved ones.
      if (copied > 0) run(`DELETE FROM ${table} WHERE ${column} = ?`, [newPath])
    }
    for (const [table, column] of existingColumns(connection, [...DERIVED, ...ATTACHED])) {
      run(`UPDATE OR REPLACE ${table} SET ${column} = ${moved(column)} WHERE ${within(column)}`, {
        old: oldPath,
        new: newPath,
      })
      await keepTurnShort()
    }
    moveAnswerSources(connection, oldPath, newPath)
    moveParkedRows(connection, oldPath, newPath)
    run(`DELETE FROM notes WHERE ${within('path')}`, { old: oldPath })
    store?.()
    return beginFullTextMove(connection, oldPath, newPath)
  })
  if (!textFollows) return
  finishFullTextMove(connection, oldPath).catch((error) =>
    console.error('[Database] Could not move the full text of a folder:', error),
  )
}
