import { join } from 'node:path'
import { forwardSlashPath } from '#shared/paths/index.ts'
import { getTransactionScope, type IndexDatabase } from '../database/index.ts'

const DONE = 'migration.consolidateRelativeNotePaths'

const RELATIVE_PATHS = String.raw`SELECT path FROM notes WHERE path NOT GLOB '[\/]*' AND path NOT GLOB '[A-Za-z]:[\/]*'`

/**
 * Moves tasks to the absolute paths of their notes, because earlier versions stored some notes with paths relative to
 * the vault. Runs only once, and returns whether it has changed anything.
 */
export async function consolidateRelativePaths(index: IndexDatabase, vault: string): Promise<boolean> {
  if (index.getPreference(DONE) === 'true') return false
  const connection = index.getDb()
  const dropTwins = connection.prepare<[string, string]>(`
    DELETE FROM action_items WHERE note_path = ? AND text IN (SELECT text FROM action_items WHERE note_path = ?)`)
  const moveTasks = connection.prepare<[string, string]>('UPDATE action_items SET note_path = ? WHERE note_path = ?')
  const moveNote = connection.prepare<[string, string]>('UPDATE notes SET path = ? WHERE path = ?')
  let items = 0
  let notes = 0

  const consolidate = connection.transaction(() => {
    // Tasks may come under their new path before its row does.
    connection.pragma('defer_foreign_keys = ON')
    for (const path of connection.prepare<[], string>(RELATIVE_PATHS).pluck().all()) {
      const absolute = forwardSlashPath(join(vault, path))
      items += dropTwins.run(path, absolute).changes + moveTasks.run(absolute, path).changes
      if (index.getNote(absolute)) index.deleteNote(path)
      else moveNote.run(absolute, path)
      notes++
    }
    index.setPreference(DONE, 'true')
  })
  await getTransactionScope(connection).step(() => consolidate())
  if (notes === 0) return false
  console.log(`[migrate-relative-paths] consolidated ${items} action_items rows across ${notes} notes`)
  return true
}
