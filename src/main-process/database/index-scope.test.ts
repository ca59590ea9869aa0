import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getTransactionScope } from './index-scope.ts'
import type { Connection, IndexScope, TransactionOwner } from './types.ts'

let connection: Connection
let scope: IndexScope

beforeEach(() => {
  connection = new Database(':memory:')
  connection.exec('CREATE TABLE words (word TEXT UNIQUE)')
  scope = getTransactionScope(connection)
})

afterEach(() => {
  vi.useRealTimers()
  connection.close()
})

const insert = (word: string) => ({ sql: 'INSERT INTO words VALUES (?)', params: [word] })
const add = (target: Pick<IndexScope, 'run'>, word: string) => target.run(insert(word).sql, insert(word).params)
const words = () => connection.prepare('SELECT word FROM words ORDER BY rowid').pluck().all()
const later = () => new Promise((resolve) => setTimeout(resolve, 5))

function createWindow() {
  const listeners = new Set<() => void>()
  const owner: TransactionOwner = {
    onGone(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  return { scope: scope.ownedBy(owner), close: () => listeners.forEach((listener) => listener()), listeners }
}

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

test('a transaction that nobody may have left open hurts only the one who left it', async () => {
  await expect(scope.execute('BEGIN')).rejects.toThrow('A statement must not leave a transaction open')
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

test('a window holds a transaction over several calls', async () => {
  const window = createWindow()
  const other = createWindow()
  await window.scope.execute('BEGIN')
  const waiting = [
    add(scope, 'service'),
    other.scope.runBatch([insert('other window')]),
    scope.step(() => connection.exec("INSERT INTO words VALUES ('indexing')")),
  ]
  const second = window.scope.execute('BEGIN')
  await add(window.scope, 'one')
  await window.scope.runBatch([insert('two')])
  await later()
  expect(await window.scope.query('SELECT word FROM words')).toEqual([{ word: 'one' }, { word: 'two' }])

  await window.scope.execute('ROLLBACK')
  await Promise.all([...waiting, second])
  await add(window.scope, 'three')
  await window.scope.execute('COMMIT;')
  expect(words()).toEqual(['service', 'other window', 'indexing', 'three'])
  expect(window.listeners.size).toBe(0)
})

test('the transaction of a window that is gone is rolled back', async () => {
  const [window, waitingWindow] = [createWindow(), createWindow()]
  await window.scope.execute('BEGIN')
  const neverBegun = expect(waitingWindow.scope.execute('BEGIN')).rejects.toThrow('is gone')
  const batch = scope.runBatch([insert('kept')])
  await add(window.scope, 'half')
  waitingWindow.close()
  window.close()
  await Promise.all([batch, neverBegun])
  expect(words()).toEqual(['kept'])
})

test('after a long silence the rest of a window transaction is refused', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const window = createWindow()
  await window.scope.execute('BEGIN')
  vi.advanceTimersByTime(9000)
  await add(window.scope, 'half')
  vi.advanceTimersByTime(9000)
  expect(words()).toEqual(['half'])
  vi.advanceTimersByTime(3000)
  await add(scope, 'service')
  await expect(add(window.scope, 'other half')).rejects.toThrow('rolled back after a long silence')
  await expect(window.scope.execute('COMMIT')).rejects.toThrow('rolled back after a long silence')
  await window.scope.execute('ROLLBACK')
  await add(window.scope, 'afresh')
  expect(words()).toEqual(['service', 'afresh'])
})
