import Database from 'better-sqlite3'
import { closeSync, copyFileSync, existsSync, openSync, readSync, rmSync, writeSync } from 'node:fs'
import type { Connection } from './types.ts'

/** The first byte of a page that holds rows. */
const ROWS = 0x0d

interface Tree {
  name: string
  rootpage: number
}

/** The one table with a bad page; null if there are several, since nobody could tell whose the lost pages are. */
function findBadTable(damaged: Connection): Tree | null {
  const bad = damaged
    .prepare<[], Tree>(
      `SELECT name, rootpage FROM sqlite_master
      WHERE type = 'table' AND name IN (SELECT name FROM dbstat WHERE pagetype = 'corrupted')`,
    )
    .all()
  return bad.length === 1 ? bad[0]! : null
}

/** Pages with rows that belong to no table any more. */
function findCutOff(damaged: Connection, descriptor: number, pageSize: number): number[] {
  const used = new Set(damaged.prepare<[], number>('SELECT pageno FROM dbstat').pluck().all())
  const first = Buffer.alloc(1)
  const found: number[] = []
  for (let page = 2; readSync(descriptor, first, 0, 1, (page - 1) * pageSize) === 1; page++)
    if (first[0] === ROWS && !used.has(page)) found.push(page)
  return found
}

/**
 * A bad page may be one that leads to others, which are sound. In a copy of the file, each of those takes the place of
 * the table's first page in turn: SQLite then reads its rows as if there were no others.
 */
export function readCutOffPages<Table extends { name: string }>(
  damaged: Connection,
  wanted: readonly Table[],
  read: (table: Table, connection: Connection) => void,
): void {
  const file = damaged.name
  const copy = `${file}-pages`
  const pageSize = damaged.pragma('page_size', { simple: true }) as number
  const bad = findBadTable(damaged)
  const table = wanted.find(({ name }) => name === bad?.name)
  if (!bad || !table) return
  const original = openSync(file, 'r')
  try {
    const pages = findCutOff(damaged, original, pageSize)
    if (!pages.length) return
    copyFileSync(file, copy)
    if (existsSync(`${file}-wal`)) copyFileSync(`${file}-wal`, `${copy}-wal`)
    const whole = new Database(copy)
    whole.pragma('journal_mode = DELETE')
    whole.close()
    const target = openSync(copy, 'r+')
    const bytes = Buffer.alloc(pageSize)
    try {
      for (const page of pages) {
        readSync(target, bytes, 0, pageSize, (page - 1) * pageSize)
        writeSync(target, bytes, 0, pageSize, (bad.rootpage - 1) * pageSize)
        const connection = new Database(copy, { readonly: true })
        try {
          read(table, connection)
        } finally {
          connection.close()
        }
      }
    } finally {
      closeSync(target)
    }
  } finally {
    closeSync(original)
    for (const part of ['', '-wal', '-shm', '-journal']) rmSync(copy + part, { force: true })
  }
}
