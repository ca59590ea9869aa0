import { lstatSync } from 'node:fs'
import { getTransactionScope, type IndexDatabase } from '../database/index.ts'

// The program may be killed after a file was moved and before its rows were. The next start would treat the file as a
// new one, without its status, pins and recordings. So each started rename is stored as a preference, whose key holds
// the old path.

const UNFINISHED = 'unfinishedRename:'

type Index = Pick<IndexDatabase, 'getDb' | 'storePreference' | 'moveNotePaths'>

interface Unfinished {
  to: string
  /** Identifies the renamed file, since another one may have one of its names by now. */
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

/** Call it before moving the file, and the returned function after moving its rows or after a failure. */
export async function beginRename(index: Index, from: string, to: string): Promise<() => Promise<void>> {
  const file = fileAt(from)
  if (file) await index.storePreference(UNFINISHED + from, JSON.stringify({ to, file } satisfies Unfinished))
  return () =>
    // If it stays, the next start finds nothing to do for it.
    forget(index, from).catch((error) => console.error('[files] a rename could not be marked as finished:', error))
}

/** Moves the rows of renames that were interrupted when the program ended, and what else names the old paths. */
export async function finishRenames(
  index: Index,
  moveNamed: (from: string, to: string) => Promise<unknown>,
): Promise<void> {
  const begun = index
    .getDb()
    .prepare<[], { key: string; value: string }>(
      `SELECT key, value FROM preferences WHERE substr(key, 1, ${UNFINISHED.length}) = '${UNFINISHED}'`,
    )
    .all()
  // All renames are queued at once, so that no query of a window runs between them.
  await Promise.all(
    begun.map(async ({ key, value }) => {
      const from = key.slice(UNFINISHED.length)
      const { to, file } = JSON.parse(value) as Unfinished
      if (fileAt(to) === file) {
        await index.moveNotePaths(from, to)
        await moveNamed(from, to)
      }
      // The disk may be missing now and be back at the next start.
      else if (!fileAt(from)) return
      await forget(index, from)
    }),
  )
}
