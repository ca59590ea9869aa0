import { type Connection, getTransactionScope, type InsertRow, noteFileFailure } from '../database/index.ts'
import { prepareOnFirstUse } from '../database/repositories/prepared.ts'
import { keepTurnShort } from '../vault/files/index.ts'

/** A note that is new to the index, some of whose rows wait. */
interface LaterNote {
  path: string
  /** False once the note is indexed again, since its rows are then compared with its new text. */
  isDue: boolean
  hasFailed: boolean
  whenWritten?(): void
}

interface LaterRow {
  note: LaterNote
  place: string
  write(): void
}

/** One transaction takes this many rows, so that its end blocks the process for less than 50 ms. */
const ROWS_AT_ONCE = 12_000
const ROWS_IN_A_TURN = 16

const inOrder = (one: LaterRow, other: LaterRow) => (one.place < other.place ? -1 : one.place > other.place ? 1 : 0)
const emptyLists = () => ({ links: [] as LaterRow[], tags: [] as LaterRow[], tasks: [] as LaterRow[] })

/**
 * The links, tags and tasks of a note go to places all over their indexes, and each transaction writes every page that it
 * has touched to the disk. While a vault is indexed for the first time, these rows are therefore collected for thousands
 * of notes, and written in the order of their places. If the program ends before, the next start indexes the notes again.
 */
export function createRowsLater(connection: Connection) {
  const scope = getTransactionScope(connection)
  const sql = prepareOnFirstUse(connection)
  const notes = new Map<string, LaterNote>()
  let lists = emptyLists()

  const insertInto =
    (rows: LaterRow[], note: LaterNote): InsertRow =>
    (place, write) =>
      void rows.push({ note, place, write })

  function fail({ note }: LaterRow, error: unknown): void {
    if (!note.hasFailed) console.error(`[FTS5] Error indexing ${note.path}:`, error)
    note.hasFailed = true
    noteFileFailure(connection, error)
  }

  const changes = sql('SELECT total_changes()').pluck()
  let known: ReadonlySet<unknown> = new Set()
  let knownAt: unknown

  /** A note that was deleted or moved meanwhile has no row at its old path. */
  function findKnown(): void {
    if (knownAt === changes.get()) return
    const paths = JSON.stringify([...notes.keys()])
    known = new Set(sql('SELECT path FROM notes WHERE path IN (SELECT value FROM json_each(?))').pluck().all(paths))
  }

  /** Begins with the row at `from` and returns the index of the next one. */
  async function writeSome(rows: readonly LaterRow[], from: number): Promise<number> {
    findKnown()
    const end = Math.min(rows.length, from + ROWS_AT_ONCE)
    let next = from
    while (next < end && !(next > from && scope.isAwaited())) {
      for (const row of rows.slice(next, Math.min(end, next + ROWS_IN_A_TURN))) {
        next++
        if (!row.note.isDue || !known.has(row.note.path)) continue
        try {
          row.write()
        } catch (error) {
          fail(row, error)
        }
      }
      await keepTurnShort()
    }
    knownAt = changes.get()
    return next
  }

  async function writeList(rows: readonly LaterRow[]): Promise<void> {
    for (let next = 0; next < rows.length;) {
      try {
        next = await scope.transaction(() => writeSome(rows, next))
      } catch (error) {
        for (const row of rows.slice(next)) fail(row, error)
        return
      }
    }
  }

  return {
    get noteCount(): number {
      return notes.size
    },
    collect(path: string): Record<keyof typeof lists, InsertRow> {
      const note: LaterNote = { path, isDue: true, hasFailed: false }
      notes.set(path, note)
      return {
        links: insertInto(lists.links, note),
        tags: insertInto(lists.tags, note),
        tasks: insertInto(lists.tasks, note),
      }
    },
    /** The note is indexed again, or its vault is closed. */
    forget(path: string): void {
      const note = notes.get(path)
      if (note) note.isDue = false
      notes.delete(path)
    },
    forgetAll(): void {
      for (const note of notes.values()) note.isDue = false
      notes.clear()
      lists = emptyLists()
    },
    /** Calls this at once if no rows of the note wait. */
    afterWriting(path: string, call: () => void): void {
      const note = notes.get(path)
      if (note) note.whenWritten = call
      else call()
    },
    /** Returns the notes that the next start has to index again. */
    async write(): Promise<string[]> {
      const { links, tags, tasks } = lists
      lists = emptyLists()
      knownAt = undefined
      for (const rows of [links, tags, tasks]) await writeList(rows.sort(inOrder))
      const written = [...notes.values()]
      notes.clear()
      for (const { hasFailed, whenWritten } of written) if (!hasFailed) whenWritten?.()
      return written.filter(({ hasFailed }) => hasFailed).map(({ path }) => path)
    },
  }
}
