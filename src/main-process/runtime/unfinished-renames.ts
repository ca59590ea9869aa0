import { lstatSync } from 'node:fs'
import { getTransactionScope, type IndexDatabase } from '../database/index.ts'

// Between the move of a file and that of its rows lies a moment in which the program may end. The next start would take
// the file for a new one, without its status, pins and recordings. So a preference names each rename that has begun: its
// key holds the old path.

const UNFINISHED = 'unfinishedRename:'

type Index = Pick<IndexDatabase, 'getDb' | 'storePreference' | 'moveNotePaths'>

interface Unfinished {
  to: string
  /** Tells the renamed file from another that has taken one of its names since. */
  file: string
}

function fileAt(path: string): string | null {
  const status = lstatSync(path, { throwIfNoEntry: false, bigint: true })
  return status ? `${status.dev}:${status.ino}` : null
}

function forget(index: Index, from: string): Promise<void> {
  const connection = index.getDb()
  return getTransactionScope(connection).step(
    () => void connection.prepare('DELETE FROM preferences WHERE key = ?').run(UNFINISHED + from),
  )
}

/** Call it before the file moves, and what it answers once its rows have moved or the rename has failed. */
export async function beginRename(index: Index, from: string, to: string): Promise<() => Promise<void>> {
  const file = fileAt(from)
  if (file) await index.storePreference(UNFINISHED + from, JSON.stringify({ to, file } satisfies Unfinished))
  return () =>
    // Left there, it finds nothing to do at the next start.
    forget(index, from).catch((error) => console.error('[files] a rename could not be marked as finished:', error))
}

/** Has the index follow the renames that an end of the program has interrupted. */
export async function finishRenames(index: Index): Promise<void> {
  const begun = index
    .getDb()
    .prepare<[], { key: string; value: string }>(
      `SELECT key, value FROM preferences WHERE substr(key, 1, ${UNFINISHED.length}) = '${UNFINISHED}'`,
    )
    .all()
  // Together, so that no window's query comes between.
  await Promise.all(
    begun.map(async ({ key, value }) => {
      const from = key.slice(UNFINISHED.length)
      const { to, file } = JSON.parse(value) as Unfinished
      if (fileAt(to) === file) await index.moveNotePaths(from, to)
      // A disk that is not there today may be there next time.
      else if (!fileAt(from)) return
      await forget(index, from)
    }),
  )
}
