import { expect, test } from 'vitest'
import { createTransactionScope, type SqlConnection } from './transaction-scope.ts'

function recordingConnection(failing: string[] = []) {
  const log: string[] = []
  const note = async (text: string) => {
    log.push(text)
    if (failing.includes(text)) throw new Error(`${text} failed`)
  }
  const connection: SqlConnection = {
    query: async (sql) => (await note(sql), []),
    run: async (sql) => (await note(sql), { changes: 1, lastInsertRowid: 1 }),
    execute: note,
    begin: () => note('begin'),
    commit: () => note('commit'),
    rollback: () => note('rollback'),
  }
  return { log, connection }
}

test('savepoints are numbered over the life of a scope', async () => {
  const { log, connection } = recordingConnection()
  const scope = createTransactionScope(connection)
  await scope.transaction((one) => one.transaction((two) => two.transaction(async () => {})))
  await scope.transaction((one) => one.transaction(async () => {}))
  expect(log).toEqual([
    'begin',
    'SAVEPOINT sp_1',
    'SAVEPOINT sp_2',
    'RELEASE SAVEPOINT sp_2',
    'RELEASE SAVEPOINT sp_1',
    'commit',
    'begin',
    'SAVEPOINT sp_3',
    'RELEASE SAVEPOINT sp_3',
    'commit',
  ])
})

test.each([
  ['begin', ['begin']],
  ['rollback', ['begin', 'rollback']],
])('a connection that cannot tell its state is not used after a failed %s', async (failing, expected) => {
  const { log, connection } = recordingConnection([failing])
  const scope = createTransactionScope(connection)
  await expect(scope.transaction(() => Promise.reject(new Error('body')))).rejects.toThrow()
  const refusal = 'Database transaction outcome is uncertain; reopen the connection'
  await expect(scope.query('SELECT 1')).rejects.toThrow(refusal)
  await expect(scope.transaction(async () => {})).rejects.toThrow(refusal)
  expect(log).toEqual(expected)
})
