import { statSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { nextTurn } from './full-text-moves.ts'
import { getTransactionScope } from './index-scope.ts'
import { mergeWordIndex } from './merge-words.ts'
import type { Connection } from './types.ts'

// A deleted text leaves its words in the pieces of each word index until those are merged. When a note is encrypted, all
// pieces are therefore merged into one, in short turns. A preference says so until it is done, also after a crash.

const PENDING = 'eraseDeletedWords'

/** In milliseconds. While a folder is being encrypted, one group of notes after the other asks for this. */
const UNTIL_QUIET = 200

/** Also those of vaults that are not open: one may be left before the words are erased. */
const listWordIndexes = (connection: Connection) =>
  connection
    .prepare<[], string>("SELECT name FROM sqlite_master WHERE sql LIKE 'CREATE VIRTUAL TABLE%USING fts5%'")
    .pluck()
    .all()

const running = new WeakMap<Connection, Promise<void>>()

/** Part of the transaction that deletes the text. */
export function wantWordsErased(connection: Connection): void {
  connection.prepare('INSERT OR REPLACE INTO preferences (key, value) VALUES (?, hex(randomblob(8)))').run(PENDING)
}

/** Call this when word indexes get other names, since the merging that goes on finds them by these. */
export function eraseWordsAgain(connection: Connection): void {
  connection.prepare('UPDATE preferences SET value = hex(randomblob(8)) WHERE key = ?').run(PENDING)
}

/** Resolves once no deleted word is left, also if an earlier call has begun the work. */
export function eraseDeletedWords(connection: Connection): Promise<void> {
  const work = running.get(connection) ?? eraseAll(connection)
  running.set(connection, work)
  return work
}

async function eraseAll(connection: Connection): Promise<void> {
  // The caller notes first that this is running.
  await nextTurn()
  try {
    while (connection.open) {
      const wish = connection.prepare<[string], string>('SELECT value FROM preferences WHERE key = ?').pluck()
      const current = wish.get(PENDING)
      if (current === undefined) return
      await delay(UNTIL_QUIET)
      if (!connection.open) return
      // More is being deleted: merging before that has ended would be for nothing.
      const isWanted = () => connection.open && wish.get(PENDING) === current
      try {
        for (const table of listWordIndexes(connection))
          if (isWanted()) await mergeWordIndex(connection, table, isWanted)
      } catch (error) {
        if (isWanted()) throw error
      }
      if (!isWanted()) continue
      // In its turn: within somebody's transaction the log can't be emptied.
      await getTransactionScope(connection).step(() => {
        if (!connection.open) return
        emptyLog(connection)
        // What was deleted during the merging needs another one.
        connection.prepare('DELETE FROM preferences WHERE key = ? AND value = ?').run(PENDING, current)
      })
    }
  } finally {
    running.delete(connection)
  }
}

/** In bytes. */
const LARGE_LOG = 16_000_000

/**
 * The log keeps the size that its largest change needed. Shortening it stops the program for up to a tenth of a second, so
 * call this when nobody uses it.
 */
export const shortenLog = (connection: Connection): Promise<void> =>
  getTransactionScope(connection).step(() => {
    if (!connection.open || connection.memory) return
    const size = statSync(`${connection.name}-wal`, { throwIfNoEntry: false })?.size ?? 0
    if (size > LARGE_LOG) emptyLog(connection)
  })

/** The log beside the database still holds the old pages. Should a reader be using it, they stay until it is written anew. */
function emptyLog(connection: Connection): void {
  const timeout = connection.pragma('busy_timeout', { simple: true })
  connection.pragma('busy_timeout = 0')
  try {
    connection.pragma('wal_checkpoint(TRUNCATE)')
  } finally {
    connection.pragma(`busy_timeout = ${timeout}`)
  }
}
