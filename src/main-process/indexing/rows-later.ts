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

/** One transaction takes about this many rows, so that its end blocks the process for less than 50 ms. */
const ROWS_AT_ONCE = 8000
const ROWS_IN_A_TURN = 16
/** The places of one row in this many tell where the parts begin. */
const EVERY = 50

/**
 * Divides rows into those of the first places, the next ones and so on. Within a part, their order makes no difference,
 * and sorting them would block the process.
 */
function divide(rows: readonly LaterRow[]): LaterRow[][] {
  const parts: LaterRow[][] = Array.from({ length: Math.ceil(rows.length / ROWS_AT_ONCE) }, () => [])
  const sample = rows.filter((_, at) => at % EVERY === 0).map(({ place }) => place)
  sample.sort()
  const ends = parts.slice(1).map((_, at) => sample[Math.floor(((at + 1) * sample.length) / parts.length)]!)
  for (const row of rows) {
    const part = ends.findIndex((end) => row.place < end)
    parts.at(part)!.push(row)
  }
  return parts
}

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

  /** Returns how many it took from the front of the list. */
  async function writeSome(rows: readonly LaterRow[]): Promise<number> {
    // A note that was deleted or moved meanwhile has no row at its old path.
    const isKnown = sql('SELECT 1 FROM notes WHERE path = ?')
    const known = new Map<LaterNote, boolean>()
    let next = 0
    while (next < rows.length && !(next > 0 && scope.isAwaited())) {
      for (const row of rows.slice(next, next + ROWS_IN_A_TURN)) {
        const { note } = row
        next++
        if (!known.has(note)) known.set(note, isKnown.get(note.path) !== undefined)
        if (!note.isDue || !known.get(note)) continue
        try {
          row.write()
        } catch (error) {
          fail(row, error)
        }
      }
      await keepTurnShort()
    }
    return next
  }

  async function writeAll(rows: readonly LaterRow[]): Promise<void> {
    while (rows.length > 0) {
      const some = rows
      try {
        rows = some.slice(await scope.transaction(() => writeSome(some)))
      } catch (error) {
        for (const row of some) fail(row, error)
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
      for (const rows of [links, tags, tasks]) for (const some of divide(rows)) await writeAll(some)
      const written = [...notes.values()]
      notes.clear()
      for (const { hasFailed, whenWritten } of written) if (!hasFailed) whenWritten?.()
      return written.filter(({ hasFailed }) => hasFailed).map(({ path }) => path)
    },
  }
}
