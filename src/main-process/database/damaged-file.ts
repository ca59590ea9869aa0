import Database from 'better-sqlite3'
import { existsSync, renameSync, rmSync } from 'node:fs'
import { isDamage, markOf } from './file-failures.ts'
import { salvage } from './salvage.ts'
import type { Connection } from './types.ts'
import { isTableSound, WORD_INDEX_TABLES } from './word-index.ts'

/** The new file, until everything that could be read of the damaged one is in it. */
const renewedOf = (file: string) => `${file}-renewed`

export const clearSuspicion = (file: string) => rmSync(markOf(file), { force: true })

/** The word index is left out, since it is built again while the program runs. */
const OTHER_TABLES = `
  SELECT name FROM sqlite_master WHERE type = 'table' AND rootpage > 0
  AND name NOT IN (${WORD_INDEX_TABLES.map((name) => `'${name}'`).join()}) AND name NOT GLOB 'vault[0-9]*_notes_fts_*'`

function isSound(file: string): boolean {
  try {
    const connection = new Database(file)
    try {
      const tables = connection.prepare<[], string>(OTHER_TABLES).pluck().all()
      // With the table of tables, the list of free pages is checked as well.
      return ['sqlite_schema', ...tables].every((table) => isTableSound(connection, table))
    } finally {
      connection.close()
    }
  } catch (error) {
    if (isDamage(error)) return false
    throw error
  }
}

const move = (from: string, to: string) => {
  for (const part of ['', '-wal', '-shm']) if (existsSync(from + part)) renameSync(from + part, to + part)
}
const remove = (file: string) => {
  for (const part of ['', '-wal', '-shm']) rmSync(file + part, { force: true })
}

/** Renames the file and its log with the date, and creates a new file in its place. Returns the old file's new path. */
function replace(file: string, open: (file: string) => Connection): string {
  const renewed = renewedOf(file)
  remove(renewed)
  const connection = open(renewed)
  try {
    salvage(connection, file)
  } catch (error) {
    // Without room for what it holds, the damaged file stays for a later start.
    connection.close()
    remove(renewed)
    throw error
  }
  connection.close()
  const date = new Date().toISOString().replace(/[:.]/g, '-')
  const aside = `${file.replace(/\.db$/, '')}-damaged-${date}.db`
  move(file, aside)
  move(renewed, file)
  return aside
}

/** Opens the file. If it is damaged, replaces it by a new one and returns the path of the damaged file. */
export function openOrReplace(
  file: string,
  open: (file: string) => Connection,
): { connection: Connection; damagedFile: string | null } {
  // The program ended between the two moves. A log that the damaged file left would overwrite pages of the new one.
  if (!existsSync(file) && existsSync(renewedOf(file))) {
    remove(file)
    move(renewedOf(file), file)
  }
  const isSuspect = existsSync(markOf(file))
  if (!isSuspect || isSound(file)) {
    try {
      const connection = open(file)
      clearSuspicion(file)
      return { connection, damagedFile: null }
    } catch (error) {
      if (!isDamage(error)) throw error
    }
  }
  const damagedFile = replace(file, open)
  clearSuspicion(file)
  console.error(`[Database] The index was damaged. It lies in ${damagedFile} now, and a new one begins.`)
  return { connection: open(file), damagedFile }
}
