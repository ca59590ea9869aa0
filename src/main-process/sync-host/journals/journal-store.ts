import { randomUUID } from 'node:crypto'
import { lstatSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import type { RunResult, SqlRow } from '#shared/channels'
import type { JournalCommand } from '#shared/database/index.ts'
import { guardJournalCommand, isUuidV4 } from '#shared/sync/binding/index.ts'

type Connection = Database.Database

/** The suffixes of a database's files. The empty one stands for the database itself. */
const COMPANIONS = ['', '-wal', '-shm']

/** Creates the folder if needed. Only the user may look into it, and nothing in it may lead elsewhere. */
export function openPrivateFolder(folder: string, failure: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  if (!lstatSync(folder).isDirectory()) throw new Error(failure)
}

function openDatabase(folder: string, identity: string): Connection {
  openPrivateFolder(folder, 'journal_invalid_location')
  const file = join(folder, `${identity}.sqlite`)
  for (const companion of COMPANIONS) {
    const status = lstatSync(file + companion, { throwIfNoEntry: false })
    if (status && (!status.isFile() || status.nlink !== 1)) throw new Error('journal_invalid_location')
  }
  const connection = new Database(file, { timeout: 5000 })
  try {
    connection.pragma('journal_mode = WAL')
    connection.pragma('foreign_keys = ON')
    connection.pragma('synchronous = FULL')
    return connection
  } catch (error) {
    connection.close()
    throw error
  }
}

export function runJournalCommand(connection: Connection, command: JournalCommand): SqlRow[] | RunResult | null {
  switch (command.kind) {
    case 'query': {
      const statement = connection.prepare(command.sql)
      if (!statement.readonly) throw new Error('journal_invalid_command')
      return statement.all(...(command.params ?? [])) as SqlRow[]
    }
    case 'run': {
      const { changes, lastInsertRowid } = connection.prepare(command.sql).run(...(command.params ?? []))
      return { changes, lastInsertRowid: Number(lastInsertRowid) }
    }
    case 'execute':
      connection.exec(command.sql)
      return null
    case 'begin':
      connection.exec('BEGIN IMMEDIATE')
      return null
    case 'finish':
      if (command.begins) connection.exec('BEGIN IMMEDIATE')
      for (const { sql, params = [] } of command.statements) connection.prepare(sql).run(...params)
      connection.exec('COMMIT')
      return null
    case 'commit':
      connection.exec('COMMIT')
      return null
    case 'rollback':
      // A full disk ends a transaction by itself.
      if (connection.inTransaction) connection.exec('ROLLBACK')
      return null
  }
}

/** The journals of sync, each a database with one connection. Runs in a worker. */
export function createJournalStore(folder: string) {
  const leases = new Map<string, { identity: string; connection: Connection }>()
  /** Whether their last transaction has ended is unknown. */
  const failedClosures = new Set<string>()

  return {
    open(identity: string): string {
      if (!isUuidV4(identity)) throw new Error('journal_invalid_identity')
      if (failedClosures.has(identity)) throw new Error('journal_restart_required')
      for (const lease of leases.values()) if (lease.identity === identity) throw new Error('journal_already_open')
      const connection = openDatabase(folder, identity)
      const id = randomUUID()
      leases.set(id, { identity, connection })
      return id
    },

    call(id: string, command: JournalCommand): SqlRow[] | RunResult | null {
      const lease = leases.get(id)
      if (!lease) throw new Error('journal_connection_closed')
      guardJournalCommand(command)
      return runJournalCommand(lease.connection, command)
    },

    /** A transaction that is still open is rolled back. */
    release(id: string): void {
      const lease = leases.get(id)
      if (!lease) return
      leases.delete(id)
      try {
        if (lease.connection.inTransaction) lease.connection.exec('ROLLBACK')
        lease.connection.close()
      } catch (error) {
        failedClosures.add(lease.identity)
        throw error
      }
    },
  }
}

export type JournalStore = ReturnType<typeof createJournalStore>
