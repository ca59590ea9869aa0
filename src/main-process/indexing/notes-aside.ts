import { existsSync } from 'node:fs'
import { getTransactionScope, type IndexDatabase } from '../database/index.ts'
import { createParkedRows, parkRows, pathsBelow, thesePaths, unparkRows } from '../database/parked-rows.ts'

const NOTES_AT_ONCE = 25
const JUDGED_NOTES = 100

interface Options {
  index: IndexDatabase
  removeIndexed(paths: readonly string[]): void
}

/** For notes of folders that don't count any more. What their files don't tell is kept until they count again. */
export function createNotesAside({ index, removeIndexed }: Options) {
  const connection = index.getDb()
  const hasTable = (name: string) =>
    connection.prepare('SELECT 1 FROM sqlite_master WHERE name = ?').get(name) !== undefined

  /** Does the work for a few notes at a time; whatever the index is asked for from now on comes after all of it. */
  async function inSteps(paths: readonly string[], work: (some: string[]) => void) {
    const steps: Promise<void>[] = []
    for (let from = 0; from < paths.length; from += NOTES_AT_ONCE) {
      const some = paths.slice(from, from + NOTES_AT_ONCE)
      steps.push(getTransactionScope(connection).step(() => connection.transaction(work)(some)))
    }
    await Promise.all(steps)
  }

  return {
    async putNotesAside(paths: readonly string[]): Promise<void> {
      await inSteps(paths, (some) => {
        parkRows(connection, thesePaths(some))
        removeIndexed(some)
      })
    },

    /** Returns the paths of all notes below the folder that the index knows, also of those that were put aside. */
    knownNotesBelow(folder: string): string[] {
      const { where, params } = pathsBelow(folder)
      return ['notes', 'parked_rows'].filter(hasTable).flatMap((table) =>
        connection
          .prepare<unknown[], string>(`SELECT DISTINCT path FROM ${table} WHERE ${where('path')}`)
          .pluck()
          .all(...params),
      )
    },

    /** Whether the folder has most of its notes, judged by some of them. */
    holdsKnownNotes(folder: string): boolean {
      const { where, params } = pathsBelow(folder)
      const paths = connection
        .prepare<unknown[], string>(`SELECT path FROM notes WHERE ${where('path')} LIMIT ${JUDGED_NOTES}`)
        .pluck()
        .all(...params)
      return paths.filter((path) => existsSync(path)).length * 2 >= paths.length
    },

    /** Those of the vault that count again. */
    async bringNotesBack(vault: string, counts: (path: string) => boolean): Promise<void> {
      if (!hasTable('parked_rows')) return
      // Not awaited: what the caller asks for next comes after the notes that are back.
      void getTransactionScope(connection).step(() => createParkedRows(connection))
      const { where, params } = pathsBelow(vault)
      const parked = connection.prepare(`SELECT DISTINCT path FROM parked_rows WHERE ${where('path')}`).pluck()
      const back = (parked.all(...params) as string[]).filter(counts)
      await inSteps(back, (some) => unparkRows(connection, thesePaths(some)))
    },
  }
}
