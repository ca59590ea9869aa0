import {
  CREATE_PARKED_ROWS,
  PARKED_COLUMNS,
  type ParkedColumn,
  parkStatements,
  pathsBelow,
  thesePaths,
  unparkStatements,
} from '#shared/database/index.ts'
import { getTransactionScope, type IndexDatabase } from '../database/index.ts'

const NOTES_AT_ONCE = 25

interface Options {
  index: IndexDatabase
  removeIndexed(paths: readonly string[]): void
}

/** For notes of folders that don't count any more. What their files don't tell is kept until they count again. */
export function createNotesAside({ index, removeIndexed }: Options) {
  const connection = index.getDb()
  const makeTable = () =>
    getTransactionScope(connection).execute(
      `${CREATE_PARKED_ROWS}; CREATE INDEX IF NOT EXISTS parked_rows_path ON parked_rows (path)`,
    )

  /** Does the work for a few notes at a time; whatever the index is asked for from now on comes after all of it. */
  async function inSteps(paths: readonly string[], work: (some: string[], columns: ParkedColumn[]) => void) {
    const columns = connection.prepare<[], ParkedColumn>(PARKED_COLUMNS).all()
    const steps: Promise<void>[] = []
    for (let from = 0; from < paths.length; from += NOTES_AT_ONCE) {
      const some = paths.slice(from, from + NOTES_AT_ONCE)
      steps.push(getTransactionScope(connection).step(() => connection.transaction(work)(some, columns)))
    }
    await Promise.all(steps)
  }
  const run = (statements: ReturnType<typeof parkStatements>) => {
    for (const { sql, params = [] } of statements) connection.prepare(sql).run(...params)
  }

  return {
    async putNotesAside(paths: readonly string[]): Promise<void> {
      if (paths.length === 0) return
      await makeTable()
      await inSteps(paths, (some, columns) => {
        run(parkStatements(columns, thesePaths(some)))
        removeIndexed(some)
      })
    },

    /** Those of the vault that count again. */
    async bringNotesBack(vault: string, counts: (path: string) => boolean): Promise<void> {
      if (!connection.prepare("SELECT 1 FROM sqlite_master WHERE name = 'parked_rows'").get()) return
      void makeTable()
      const { where, params } = pathsBelow(vault)
      const parked = connection.prepare(`SELECT DISTINCT path FROM parked_rows WHERE ${where('path')}`).pluck()
      const back = (parked.all(...params) as string[]).filter(counts)
      await inSteps(back, (some, columns) => run(unparkStatements(columns, thesePaths(some))))
    },
  }
}
