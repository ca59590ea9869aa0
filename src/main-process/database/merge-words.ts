import { nextTurn } from './full-text-moves.ts'
import { getTransactionScope } from './index-scope.ts'
import type { Connection } from './types.ts'

// Each transaction adds a piece to the word index, and a search looks into every piece. SQLite merges pieces as it
// writes: this takes a third of the time when many notes are indexed, so it is put off until these notes are done.

const PAGES_IN_A_TURN = 50

/** SQLite stores these options with the table. */
const USUAL = {
  /** With each write, some pages are merged once there are this many pieces. */
  automerge: 16,
  /** With this many pieces, SQLite would merge all of them at once, which takes seconds. */
  crisismerge: 1900,
}

function setOptions(connection: Connection, options: Record<string, number>, table = 'notes_fts'): void {
  const known = connection.prepare(`SELECT v FROM ${table}_config WHERE k = ?`).pluck()
  for (const [option, value] of Object.entries(options)) {
    if (known.get(option) === value) continue
    // Written out, since a number given as a parameter isn't an integer to SQLite.
    connection.exec(`INSERT INTO ${table} (${table}, rank) VALUES ('${option}', ${value})`)
  }
}

/** Each start calls this, too, so merging is never put off for longer than the program runs. */
export const setUsualMerging = (connection: Connection): void => setOptions(connection, USUAL)

export const putOffMerging = (connection: Connection): void => setOptions(connection, { automerge: 0 })

/** Merges what has come together, in short turns. Ends early when merging is put off again. */
export const catchUpMerging = (connection: Connection): Promise<void> =>
  mergeWordIndex(connection, 'notes_fts', {
    isEnough: () => connection.prepare("SELECT v FROM notes_fts_config WHERE k = 'automerge'").pluck().get() === 0,
  })

interface MergeOptions {
  /** Merges even a few pieces, until there is only one. */
  isWhole?: boolean
  isEnough?(): boolean
}

export async function mergeWordIndex(
  connection: Connection,
  table: string,
  { isWhole = false, isEnough = () => false }: MergeOptions,
): Promise<void> {
  const merge = connection.prepare(`INSERT INTO ${table} (${table}, rank) VALUES ('merge', ?)`)
  const changes = connection.prepare<[], number>('SELECT total_changes()').pluck()
  // A negative number begins with everything; fewer than two changes mean that nothing was left to merge.
  let pages = isWhole ? -PAGES_IN_A_TURN : PAGES_IN_A_TURN
  // The command "merge" ignores fewer pieces than this. Among new pieces that it ignores, it would not finish the old ones.
  const usermerge = isWhole ? 2 : USUAL.automerge
  const turn = () => {
    if (!connection.open || isEnough()) return true
    setOptions(connection, { usermerge }, table)
    const before = changes.get()!
    merge.run(pages)
    pages = PAGES_IN_A_TURN
    return changes.get()! - before < 2
  }
  while (!(await getTransactionScope(connection).step(turn))) await nextTurn()
}
