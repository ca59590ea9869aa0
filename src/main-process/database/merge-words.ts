import { nextTurn } from './full-text-moves.ts'
import { getTransactionScope } from './index-scope.ts'
import { tableExists } from './schema-version.ts'
import type { Connection } from './types.ts'

// Each transaction adds a piece to the word index, and a search looks into every piece. SQLite merges pieces as it writes.

const PAGES_IN_A_TURN = 50

/** SQLite stores these options with the table. */
const USUAL = {
  /** With each write, some pages are merged once there are this many pieces. */
  automerge: 64,
  /** With this many pieces, SQLite would merge all of them at once, which takes seconds. */
  crisismerge: 1900,
  /** In bytes: a piece also ends when it reaches this size. */
  hashsize: 2 * 1024 * 1024,
}

function setOptions(connection: Connection, options: Record<string, number>, table = 'notes_fts'): void {
  const known = connection.prepare(`SELECT v FROM ${table}_config WHERE k = ?`).pluck()
  for (const [option, value] of Object.entries(options)) {
    if (known.get(option) === value) continue
    // Written out, since a number given as a parameter isn't an integer to SQLite.
    connection.exec(`INSERT INTO ${table} (${table}, rank) VALUES ('${option}', ${value})`)
  }
}

/** Each start calls this: earlier versions changed the options while they indexed many notes. */
export const setUsualMerging = (connection: Connection): void => setOptions(connection, USUAL)

/** With fewer pages, the words are written anew within a few milliseconds. */
const FEW_PAGES = 20

/**
 * SQLite drops deleted words only from a piece on the last level. Levels that were once needed stay, though, so that a piece
 * can end below empty ones: it keeps these words, and is never merged again while it is alone. Returns whether another
 * merge has to follow, which this has made possible.
 */
function dropKeptWords(connection: Connection, table: string): boolean {
  // A table without texts of its own marks deleted rows elsewhere, and every merge leaves them out.
  if (!tableExists(connection, `${table}_content`)) return false
  // Row 10 lists the levels: two zeros stand for an empty one. The pieces' pages follow.
  const isLastLevelEmpty = `SELECT hex(block) LIKE '%0000' FROM ${table}_data WHERE id = 10`
  if (!connection.prepare(isLastLevelEmpty).pluck().get()) return false
  const pages = `SELECT count(*) FROM (SELECT 1 FROM ${table}_data WHERE id > 10 LIMIT ${FEW_PAGES})`
  const count = connection.prepare<[], number>(pages).pluck().get()!
  if (count === 0) return false
  if (count < FEW_PAGES) {
    connection.exec(`INSERT INTO ${table} (${table}) VALUES ('rebuild')`)
    return false
  }
  // With a small new piece on the first level, SQLite merges both into a new last one.
  connection.transaction(() => {
    const { lastInsertRowid } = connection.prepare(`INSERT INTO ${table} (title) VALUES ('new')`).run()
    connection.prepare(`DELETE FROM ${table} WHERE rowid = ?`).run(lastInsertRowid)
  })()
  return true
}

/** Merges all pieces into one without deleted words, in short turns. Ends early once `isWanted` returns false. */
export async function mergeWordIndex(connection: Connection, table: string, isWanted = () => true): Promise<void> {
  const merge = connection.prepare(`INSERT INTO ${table} (${table}, rank) VALUES ('merge', ?)`)
  const changes = connection.prepare<[], number>('SELECT total_changes()').pluck()
  // A negative number begins with everything; fewer than two changes mean that nothing was left to merge.
  let pages = -PAGES_IN_A_TURN
  const turn = () => {
    if (!connection.open) return true
    // Otherwise SQLite ignores a few pieces.
    setOptions(connection, { usermerge: 2 }, table)
    const before = changes.get()!
    merge.run(pages)
    pages = PAGES_IN_A_TURN
    if (changes.get()! - before >= 2) return false
    if (!dropKeptWords(connection, table)) return true
    pages = -PAGES_IN_A_TURN
    return false
  }
  while (isWanted() && !(await getTransactionScope(connection).step(turn))) await nextTurn()
}
