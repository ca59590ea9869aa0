import { nextTurn } from './full-text-moves.ts'
import { getTransactionScope } from './index-scope.ts'
import { tableExists } from './schema-version.ts'
import type { Connection } from './types.ts'

// Each transaction adds a piece to the word index, and a search looks into every piece. SQLite merges pieces as it
// writes: this takes a third of the time when many notes are indexed, so it is put off until these notes are done.

const PAGES_IN_A_TURN = 50
/** Each turn writes a page anew for every piece that it merges. */
const PAGES_OF_MANY_PIECES = 300

/** SQLite stores these options with the table. */
const USUAL = {
  /** With each write, some pages are merged once there are this many pieces. */
  automerge: 16,
  /** With this many pieces, SQLite would merge all of them at once, which takes seconds. */
  crisismerge: 1900,
  /** In bytes: a piece also ends when it reaches this size. */
  hashsize: 2 * 1024 * 1024,
}

/** A search looks into each piece, so more would make it slow. */
const MOST_PIECES = 600
/** With fewer pieces, SQLite's own merging is enough. */
const FEW_PIECES = 100

/** SQLite numbers the pieces; with the table's index, this skips from one number to the next. */
const COUNT_PIECES = `
  WITH RECURSIVE pieces (id) AS (
    SELECT min(segid) FROM notes_fts_idx
    UNION ALL SELECT (SELECT min(segid) FROM notes_fts_idx WHERE segid > id) FROM pieces WHERE id IS NOT NULL)
  SELECT count(id) FROM pieces`

function setOptions(connection: Connection, options: Record<string, number>, table = 'notes_fts'): void {
  const known = connection.prepare(`SELECT v FROM ${table}_config WHERE k = ?`).pluck()
  for (const [option, value] of Object.entries(options)) {
    if (known.get(option) === value) continue
    // Written out, since a number given as a parameter isn't an integer to SQLite.
    connection.exec(`INSERT INTO ${table} (${table}, rank) VALUES ('${option}', ${value})`)
  }
}

/** Each start calls this, so merging is never put off for longer than the program runs. */
export const setUsualMerging = (connection: Connection): void => setOptions(connection, USUAL)

const countPieces = (connection: Connection): number =>
  connection.open ? connection.prepare<[], number>(COUNT_PIECES).pluck().get()! : 0

/** Call this before each group of notes while many are indexed. */
export async function putOffMerging(connection: Connection): Promise<void> {
  await getTransactionScope(connection).step(() => setOptions(connection, { automerge: 0 }))
  // Some turns for each group merge quicker than the group adds, and let a note in that the user saves.
  if (countPieces(connection) > MOST_PIECES)
    await mergeWordIndex(connection, 'notes_fts', { pages: PAGES_OF_MANY_PIECES, turns: 2 })
}

/**
 * Call this once notes were indexed. It also makes up for what an earlier run has put off. `beforeTurn` hears how many pages
 * come next.
 */
export async function catchUpMerging(
  connection: Connection,
  beforeTurn?: (pages: number) => Promise<void>,
): Promise<void> {
  await getTransactionScope(connection).step(() => connection.open && setUsualMerging(connection))
  const pieces = countPieces(connection)
  // Some hundred saves also leave so many, and the user may go on writing: the turns are as short as the pieces allow.
  if (pieces > FEW_PIECES) await mergeWordIndex(connection, 'notes_fts', { pages: Math.ceil(pieces / 2), beforeTurn })
}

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

/**
 * `isWhole` merges even a few pieces, until there is only one without deleted words. The work ends early once `isWanted`
 * returns false.
 */
export async function mergeWordIndex(
  connection: Connection,
  table: string,
  {
    isWhole = false,
    pages = PAGES_IN_A_TURN,
    turns = Infinity,
    isWanted = (): boolean => true,
    beforeTurn = async (_pages: number): Promise<void> => {},
  } = {},
): Promise<void> {
  const merge = connection.prepare(`INSERT INTO ${table} (${table}, rank) VALUES ('merge', ?)`)
  const changes = connection.prepare<[], number>('SELECT total_changes()').pluck()
  // A negative number begins with everything; fewer than two changes mean that nothing was left to merge.
  let wanted = isWhole ? -pages : pages
  // The command "merge" ignores fewer pieces than this. Among new pieces that it ignores, it would not finish the old ones.
  const usermerge = isWhole ? 2 : USUAL.automerge
  const turn = () => {
    if (!connection.open) return true
    setOptions(connection, { usermerge }, table)
    const before = changes.get()!
    merge.run(wanted)
    wanted = pages
    if (changes.get()! - before >= 2) return false
    if (!isWhole || !dropKeptWords(connection, table)) return true
    wanted = -pages
    return false
  }
  for (let left = turns; left > 0 && isWanted(); left--) {
    await beforeTurn(pages)
    if (await getTransactionScope(connection).step(turn)) return
    await nextTurn()
  }
}
