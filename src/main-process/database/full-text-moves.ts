import { noteBaseName } from '#shared/paths/index.ts'
import { FULL_TEXT_MOVE } from '#shared/search/index.ts'
import { FULL_TEXT_PATH_IS } from './full-text-rows.ts'
import { getTransactionScope } from './index-scope.ts'
import { moved, within } from './path-ranges.ts'
import type { Connection } from './types.ts'

// Giving a full-text row a new path writes its whole text anew, up to a millisecond each. The rows of a large folder
// therefore follow in turns, after everything else has moved. A preference names each move that has not ended: its
// key holds the old path and its value the new one, and the next start takes it up again after a crash.

const ROWS_IN_A_TURN = 25

export const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve))

function rowsWithin(connection: Connection, path: string, limit = -1) {
  return connection
    .prepare(`SELECT id, c0 AS path FROM notes_fts_content WHERE ${within('c0')} LIMIT @limit`)
    .all({ old: path, limit }) as { id: number; path: string }[]
}

/** Moves as many rows as fit into one turn, and returns their number. */
function moveRows(connection: Connection, oldPath: string, newPath: string): number {
  const rows = rowsWithin(connection, oldPath, ROWS_IN_A_TURN)
  const exists = connection.prepare(`SELECT 1 FROM notes_fts WHERE ${FULL_TEXT_PATH_IS}`)
  const remove = connection.prepare('DELETE FROM notes_fts WHERE rowid = ?')
  const update = connection.prepare(
    'UPDATE notes_fts SET path = @target, title = iif(title = @oldTitle, @newTitle, title) WHERE rowid = @id',
  )
  for (const { id, path } of rows) {
    const target = newPath + path.slice(oldPath.length)
    // Indexed anew meanwhile: that text is the later one.
    if (exists.get(target)) remove.run(id)
    else update.run({ id, target, oldTitle: noteBaseName(path), newTitle: noteBaseName(target) })
  }
  return rows.length
}

/**
 * Moves the first rows, within the transaction that moves everything else. Returns whether there are more for
 * `finishFullTextMove`.
 */
export function beginFullTextMove(connection: Connection, oldPath: string, newPath: string): boolean {
  // An unfinished earlier move may be on its way to a place that moves now.
  connection
    .prepare(
      `UPDATE preferences SET value = ${moved('value')} WHERE substr(key, 1, ${FULL_TEXT_MOVE.length}) = '${FULL_TEXT_MOVE}'
      AND ${within('value')}`,
    )
    .run({ old: oldPath, new: newPath })
  if (moveRows(connection, oldPath, newPath) < ROWS_IN_A_TURN) return false
  connection
    .prepare('INSERT OR REPLACE INTO preferences (key, value) VALUES (?, ?)')
    .run(FULL_TEXT_MOVE + oldPath, newPath)
  return true
}

export async function finishFullTextMove(connection: Connection, oldPath: string): Promise<void> {
  const key = FULL_TEXT_MOVE + oldPath
  const target = connection.prepare<[string], string>('SELECT value FROM preferences WHERE key = ?').pluck()
  const turn = connection.transaction((): boolean => {
    const newPath = target.get(key)
    if (newPath === undefined) return true
    if (moveRows(connection, oldPath, newPath) > 0) return false
    // The job that saw the old files disappear may have removed their rows before they could move.
    connection
      .prepare(
        `UPDATE notes SET indexed_modified = NULL
        WHERE ${within('path')} AND path NOT IN (SELECT c0 FROM notes_fts_content WHERE ${within('c0')})`,
      )
      .run({ old: newPath })
    connection.prepare('DELETE FROM preferences WHERE key = ?').run(key)
    return true
  })
  while (connection.open && !(await getTransactionScope(connection).step(() => turn()))) await nextTurn()
}

/** Goes on with what a crash has interrupted. */
export async function resumeFullTextMoves(connection: Connection): Promise<void> {
  const keys = connection
    .prepare<[], string>(
      `SELECT key FROM preferences WHERE substr(key, 1, ${FULL_TEXT_MOVE.length}) = '${FULL_TEXT_MOVE}'`,
    )
    .pluck()
    .all()
  for (const key of keys) await finishFullTextMove(connection, key.slice(FULL_TEXT_MOVE.length))
}
