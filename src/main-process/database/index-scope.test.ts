import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { getTransactionScope } from './index-scope.ts'
import type { Connection, IndexScope } from './types.ts'

let connection: Connection
let scope: IndexScope

beforeEach(() => {
  connection = new Database(':memory:')
  connection.exec('CREATE TABLE words (word TEXT UNIQUE)')
  scope = getTransactionScope(connection)
})

afterEach(() => {
  connection.close()
})

const insert = (word: string) => ({ sql: 'INSERT INTO words VALUES (?)', params: [word] })
const add = (target: Pick<IndexScope, 'run'>, word: string) => target.run(insert(word).sql, insert(word).params)
const words = () => connection.prepare('SELECT word FROM words ORDER BY rowid').pluck().all()
const later = () => new Promise((resolve) => setTimeout(resolve, 5))

test('everybody else waits until a transaction has ended', async () => {
  const order: unknown[] = []
  await Promise.all([
    scope.transaction(async (inner) => {
      await add(inner, 'first')
      await later()
      await add(inner, 'second')
      order.push(words())
    }),
    scope.transaction(async (inner) => {
      order.push(words())
      await add(inner, 'third')
    }),
    scope.step(() => order.push(words())),
  ])
  expect(order).toEqual([
    ['first', 'second'],
    ['first', 'second'],
    ['first', 'second', 'third'],
  ])
})

test('a failing nested transaction takes back its own writes only', async () => {
  await scope.transaction(async (outer) => {
    await add(outer, 'kept')
    const nested = outer.transaction(async (inner) => {
      await add(inner, 'dropped')
      // Not awaited: it still runs before the rollback.
      void add(inner, 'dropped too')
      throw new Error('changed my mind')
    })
    await expect(nested).rejects.toThrow('changed my mind')
    await outer.transaction((inner) => add(inner, 'kept too'))
  })
  await expect(scope.runBatch([insert('new'), insert('kept'), insert('newer')])).rejects.toThrow('UNIQUE')
  expect(words()).toEqual(['kept', 'kept too'])
})

test('a scope is closed once its transaction has ended', async () => {
  const leaked = await scope.transaction(async (inner) => ({ inner }))
  await expect(add(leaked.inner, 'late')).rejects.toThrow('Transaction scope is closed')
})

test('a transaction that nobody may have left open ends with the next one', async () => {
  connection.exec('BEGIN')
  await expect(scope.transaction((inner) => add(inner, 'refused'))).rejects.toThrow('within a transaction')
  await add(scope, 'healed')
  expect([words(), connection.inTransaction]).toEqual([['healed'], false])
})

test('when the database itself ends a transaction, its remaining writes are not kept alone', async () => {
  const broken = scope.transaction(async (inner) => {
    await add(inner, 'first')
    await inner.run("INSERT OR ROLLBACK INTO words VALUES ('first')").catch(() => {})
    await add(inner, 'second')
  })
  await expect(broken).rejects.toThrow('The database has rolled the transaction back')
  await add(scope, 'third')
  expect(words()).toEqual(['third'])
})
