import Database from 'better-sqlite3'
import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { isDamage } from './file-failures.ts'
import type { Connection } from './types.ts'

/** What the notes themselves don't say. Everything else is made anew from them. */
const KEPT = ['preferences', 'scratchpad_entries', 'ask_brain_chats', 'ask_brain_messages']

const markOf = (file: string) => `${file}-suspect`

/** Has the next start look through the whole file, which takes too long for every start. */
export const suspectDamage = (file: string) => writeFileSync(markOf(file), '')

function isSound(file: string): boolean {
  try {
    const connection = new Database(file)
    try {
      return connection.pragma('integrity_check(1)', { simple: true }) === 'ok'
    } finally {
      connection.close()
    }
  } catch (error) {
    if (isDamage(error)) return false
    throw error
  }
}

/** Gives the file a dated name, together with its log, and answers it. */
function setAside(file: string): string {
  const date = new Date().toISOString().replace(/[:.]/g, '-')
  const aside = `${file.replace(/\.db$/, '')}-damaged-${date}.db`
  for (const part of ['', '-wal', '-shm']) if (existsSync(file + part)) renameSync(file + part, aside + part)
  return aside
}

function takeOver(connection: Connection, table: string, damaged: Connection): void {
  for (const row of damaged.prepare<[], object>(`SELECT * FROM ${table}`).iterate()) {
    const columns = Object.keys(row)
    connection
      .prepare(
        `INSERT OR REPLACE INTO ${table} (${columns.join()}) VALUES (${columns.map((name) => `@${name}`).join()})`,
      )
      .run(row)
  }
}

/** Takes what can still be read, as far as it goes. */
function salvage(connection: Connection, aside: string): void {
  try {
    const damaged = new Database(aside, { readonly: true })
    for (const table of KEPT) {
      try {
        takeOver(connection, table, damaged)
      } catch (error) {
        console.warn(`[Database] Could not read all of ${table} in the damaged file:`, error)
      }
    }
    damaged.close()
  } catch (error) {
    console.warn('[Database] Nothing can be read in the damaged file:', error)
  }
}

/** Opens the file, or a new one in the place of a damaged one. Answers where that lies now, if there was one. */
export function openOrReplace(
  file: string,
  open: (file: string) => Connection,
): { connection: Connection; damagedFile: string | null } {
  const isSuspect = existsSync(markOf(file))
  if (!isSuspect || isSound(file)) {
    try {
      const connection = open(file)
      rmSync(markOf(file), { force: true })
      return { connection, damagedFile: null }
    } catch (error) {
      if (!isDamage(error)) throw error
    }
  }
  const damagedFile = setAside(file)
  rmSync(markOf(file), { force: true })
  console.error(`[Database] The index was damaged. It lies in ${damagedFile} now, and a new one begins.`)
  const connection = open(file)
  salvage(connection, damagedFile)
  return { connection, damagedFile }
}
