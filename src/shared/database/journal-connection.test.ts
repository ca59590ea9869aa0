import { expect, test } from 'vitest'
import { createJournalCommandGuard, type JournalCommand } from './journal-command.ts'
import { openJournalConnection } from './journal-connection.ts'
import type { Scope } from './types.ts'

const schema = 'CREATE TABLE entries (id TEXT);\nCREATE TABLE more (id TEXT);\n'
const guard = createJournalCommandGuard([schema])

const query = (sql: string, params?: unknown) => ({ kind: 'query', sql, params })
const run = (sql: string, params?: unknown) => ({ kind: 'run', sql, params })
const execute = (sql: string) => ({ kind: 'execute', sql })

test.each([
  [{ kind: 'begin' }],
  [query('SELECT 1; ')],
  [query('select\t1')],
  [query('PRAGMA foreign_keys')],
  [query(`SELECT ${'1'.repeat(262_144 - 7)}`)],
  [run("DELETE FROM entries WHERE id = 'it''s; -- gone'")],
  [run('UPDATE [odd; name] SET id = ?', [null, 'a', 1.5])],
  [execute(schema)],
  [execute('ROLLBACK TO SAVEPOINT sp_12')],
  [{ kind: 'finish', begins: true, statements: [run('DELETE FROM entries')] }],
])('admits %o', (command) => {
  expect(() => guard(command)).not.toThrow()
})

test.each([
  [null],
  [{ kind: 'begin everything', sql: 'SELECT 1' }],
  [query('SELECT 1; DELETE FROM entries')],
  [query('SELECT 1 -- why')],
  [query('SELECT /* why */ 1')],
  [query("SELECT 'open")],
  [query('SELECT "open""')],
  [query('PRAGMA foreign_keys = OFF')],
  [query('DELETE FROM entries')],
  [query('SELECT 1\0')],
  [query(`SELECT ${'1'.repeat(262_144 - 6)}`)],
  [query('SELECT 1', Array(1025).fill(1))],
  [query('SELECT ?', [true])],
  [query('SELECT ?', [Infinity])],
  [run('VACUUM')],
  [execute(`${schema} `)],
  [execute('PRAGMA foreign_keys = OFF')],
  [execute('SAVEPOINT sp_0')],
  [execute('savepoint sp_1')],
  [{ kind: 'finish', begins: true, statements: [run('DELETE FROM entries'), query('SELECT 1')] }],
  [{ kind: 'finish', begins: true }],
])('refuses %o', (command) => {
  expect(() => guard(command)).toThrow('journal_invalid_command')
})

test('a journal connection sends admitted commands until it is closed', async () => {
  const sent: JournalCommand[] = []
  let answer = (_result: unknown) => {}
  let closes = 0
  const { db, close } = openJournalConnection(
    {
      call(command) {
        sent.push(command)
        return command.kind === 'query' ? new Promise((resolve) => (answer = resolve)) : Promise.resolve({ changes: 1 })
      },
      close: async () => void closes++,
    },
    guard,
  )
  await db.transaction((inner) => inner.run('INSERT INTO entries VALUES (?)', ['a']))
  await expect(db.execute('DROP TABLE entries')).rejects.toThrow('journal_invalid_command')
  const underWay = db.query('SELECT 1')
  await new Promise((resolve) => setTimeout(resolve))
  await Promise.all([close(), close()])
  answer([])
  await expect(underWay).rejects.toThrow('journal_connection_closed')
  await expect(db.query('SELECT 1')).rejects.toThrow('journal_connection_closed')
  expect([closes, sent.map(({ kind }) => kind)]).toEqual([1, ['begin', 'run', 'commit', 'query']])
})

test('a transaction costs no more calls than it needs', async () => {
  const sent: string[] = []
  async function call(command: JournalCommand) {
    sent.push(command.kind)
    return command.kind === 'query' ? [{ id: 'a' }] : { changes: 1 }
  }
  const { db } = openJournalConnection({ call, close: async () => {} }, guard)
  const read = (scope: Scope) => scope.query('SELECT id FROM entries')
  const callsOf = async (work: Promise<unknown>) => {
    await work.catch(() => {})
    return sent.splice(0).join(' ')
  }

  expect(await callsOf(db.transaction(read))).toBe('query')
  // Nothing was written since.
  expect(await callsOf(db.transaction(read))).toBe('')
  const writeLast = db.transaction(async (inner) => {
    await read(inner)
    inner.finish([{ sql: 'DELETE FROM entries' }, { sql: 'DELETE FROM more' }])
  })
  expect(await callsOf(writeLast)).toBe('finish')
  const fail = db.transaction(async (inner) => {
    await read(inner)
    await inner.run('DELETE FROM entries')
    await read(inner)
    inner.finish([{ sql: 'DELETE FROM more' }])
    throw new Error('stopped')
  })
  expect(await callsOf(fail)).toBe('query begin run query rollback')
  expect(await callsOf(read(db))).toBe('query')
})
