import Database from 'better-sqlite3'
import { openJournalConnection } from '#shared/database/index.ts'
import { guardJournalCommand } from '#shared/sync/binding/index.ts'

/** The database of a sync journal, in memory, behind the checks that the main process makes. */
export function journalDatabase() {
  const handle = new Database(':memory:')
  const { db } = openJournalConnection(
    {
      async call(command) {
        if (!('sql' in command)) return void handle.exec(command.kind)
        if (command.kind === 'execute') return void handle.exec(command.sql)
        const statement = handle.prepare(command.sql)
        if (command.kind === 'run') return statement.run(command.params ?? [])
        if (!statement.readonly) throw new Error('journal_invalid_command')
        return statement.all(command.params ?? [])
      },
      async close() {
        handle.close()
      },
    },
    guardJournalCommand,
  )
  return { db, handle }
}
