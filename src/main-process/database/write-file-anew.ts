import { callJobs } from '#desktop/worker-jobs.ts'
import { eraseDeletedWords } from './erase-words.ts'
import { isFull } from './file-failures.ts'
import { getTransactionScope } from './index-scope.ts'
import type { Connection } from './types.ts'

// When SQLite moves the rows of a page together, it leaves parts of them in the gaps, also of rows that are deleted later.
// Only a file that was written anew is free of them. A preference asks for that until it is done, also after a crash.

const WANTED = 'writeFileAnew'

const working = new WeakSet<Connection>()

/** Part of the transaction that deletes the text. */
export function wantFileWrittenAnew(connection: Connection): void {
  connection.prepare('INSERT OR REPLACE INTO preferences (key, value) VALUES (?, hex(randomblob(8)))').run(WANTED)
}

/**
 * Writes the whole database file again. This blocks all writes to the index, in a large vault for up to 15 seconds, so
 * call it when nobody uses the program.
 */
export async function writeFileAnewIfWanted(connection: Connection): Promise<void> {
  if (!connection.open || connection.memory || working.has(connection)) return
  const wish = connection.prepare<[string], string>('SELECT value FROM preferences WHERE key = ?').pluck()
  if (wish.get(WANTED) === undefined) return
  working.add(connection)
  const { writeAnew, close } = callJobs<{ writeAnew(): boolean }>('checkpoint', connection.name, ['writeAnew'])
  try {
    await eraseDeletedWords(connection)
    await getTransactionScope(connection).step(async () => {
      const wanted = connection.open && wish.get(WANTED)
      if (wanted && (await writeAnew()) && connection.open)
        connection.prepare('DELETE FROM preferences WHERE key = ? AND value = ?').run(WANTED, wanted)
    })
  } catch (error) {
    if (!isFull(error)) throw error
    console.warn('[Database] No room yet to write the index anew:', error)
  } finally {
    working.delete(connection)
    await close()
  }
}
