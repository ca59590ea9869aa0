import { AsyncLocalStorage } from 'node:async_hooks'
import type { CallbackDb, IndexScope, Scope, Statement, WriteEvent, WriteObserver } from './types.ts'

const WRITE =
  /^\s*(?:(INSERT)(?:\s+OR\s+(?:REPLACE|IGNORE|ABORT|ROLLBACK|FAIL))?\s+INTO|(UPDATE)(?:\s+OR\s+(?:REPLACE|IGNORE|ABORT|ROLLBACK|FAIL))?|(DELETE)\s+FROM)\s+["'`]?(\w+)/i

function parseWrite(sql: string): Pick<WriteEvent, 'table' | 'operation'> | null {
  const match = WRITE.exec(sql)
  if (!match) return null
  const operation = (match[1] ?? match[2] ?? match[3])!.toUpperCase() as WriteEvent['operation']
  return { table: match[4]!, operation }
}

export function createCallbackDb(scope: IndexScope): CallbackDb {
  const writeObservers = new Set<{ observer: WriteObserver }>()
  const alwaysObservers = new Set<{ observer: WriteObserver }>()
  // Bound to the work that sets it: what a window writes meanwhile is its own and must reach the other devices.
  const receiving = new AsyncLocalStorage<boolean>()

  function report({ sql, params }: Statement, changes: number): void {
    const write = changes > 0 ? parseWrite(sql) : null
    if (!write) return
    const received = receiving.getStore() === true
    const event: WriteEvent = { ...write, sql, params, changes, received }
    for (const { observer } of alwaysObservers) call(observer, event, '[CallbackDb] always-observer error:')
    if (received) return
    for (const { observer } of writeObservers) call(observer, event, '[CallbackDb] observer error:')
  }

  function observed(target: Scope): Scope {
    return {
      query: (sql, params) => target.query(sql, params),
      execute: (sql) => target.execute(sql),
      async run(sql, params) {
        const result = await target.run(sql, params)
        report({ sql, params }, result.changes)
        return result
      },
      async runBatch(statements) {
        const result = await target.runBatch(statements)
        if (result.changes > 0) for (const statement of statements) report(statement, 1)
        return result
      },
      transaction: (body) =>
        target.transaction((inner) =>
          // Nested transactions belong to their caller: observers don't get their writes.
          body({ ...observed(inner), transaction: (nestedBody) => inner.transaction(nestedBody) }),
        ),
    }
  }

  const register = (observers: Set<{ observer: WriteObserver }>) => (observer: WriteObserver) => {
    const entry = { observer }
    observers.add(entry)
    return () => void observers.delete(entry)
  }

  return {
    ...observed(scope),
    onWrite: register(writeObservers),
    onAnyWrite: register(alwaysObservers),
    withReceiveFlag: (work) => receiving.run(true, work),
  }
}

function call(observer: WriteObserver, event: WriteEvent, failure: string): void {
  try {
    observer(event)
  } catch (error) {
    console.error(failure, error)
  }
}
