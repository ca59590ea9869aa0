import type { Scope, TransactionOwner } from './types.ts'

interface OpenTransaction {
  scope: Scope
  commit(): Promise<void>
  rollback(reason?: string): Promise<void>
  /** A call of the owner: the silence starts anew. */
  heard(): void
}

const BEGIN = /^\s*BEGIN(\s+(DEFERRED|IMMEDIATE|EXCLUSIVE))?(\s+TRANSACTION)?(?:\s*;)?\s*$/i
const COMMIT = /^\s*(COMMIT|END)(\s+TRANSACTION)?(?:\s*;)?\s*$/i
const ROLLBACK = /^\s*ROLLBACK(\s+TRANSACTION)?(?:\s*;)?\s*$/i

/** Everybody else waits while an owner's transaction is open, so a stalled one must not last. */
const LONGEST_SILENCE_MS = 10_000

/**
 * Lets callers that can only send SQL texts hold a transaction over several calls.
 * Returns the scope of one owner; see IndexScope.ownedBy.
 */
export function createOwnerTransactions(
  scope: Scope,
  longestSilence = LONGEST_SILENCE_MS,
): (owner: TransactionOwner) => Scope {
  const open = new WeakMap<TransactionOwner, OpenTransaction>()
  /** Owners whose transaction ended without their doing: its remaining writes must not land outside of it. */
  const ended = new WeakMap<TransactionOwner, string>()

  function begin(owner: TransactionOwner): Promise<void> {
    return new Promise((resolve, reject) => {
      let gone = false
      let end = (_error?: Error) => {}
      const forget = owner.onGone(() => {
        gone = true
        end(new Error('The window that began the transaction is gone'))
      })
      const whole = scope.transaction(
        (inner) =>
          new Promise<void>((commit, rollBack) => {
            let silence: ReturnType<typeof setTimeout> | undefined
            end = (error) => {
              clearTimeout(silence)
              open.delete(owner)
              if (error) rollBack(error)
              else commit()
            }
            if (gone) return end(new Error('The window that began the transaction is gone'))
            const transaction: OpenTransaction = {
              scope: inner,
              commit: () => {
                end()
                return whole
              },
              rollback: (reason) => {
                const wanted = new Error(reason ?? 'Rolled back')
                end(wanted)
                if (reason) ended.set(owner, reason)
                return whole.catch((error) => {
                  if (error !== wanted) throw error
                })
              },
              heard: () => {
                clearTimeout(silence)
                silence = setTimeout(() => {
                  // If the process was blocked for long, the owner's calls may still wait behind this timer.
                  silence = setTimeout(() => {
                    console.warn('[Database] Rolled back a window transaction after a long silence')
                    void transaction.rollback('The transaction was rolled back after a long silence').catch(() => {})
                  }, longestSilence / 10)
                }, longestSilence)
              },
            }
            ended.delete(owner)
            open.set(owner, transaction)
            transaction.heard()
            resolve()
          }),
      )
      whole.catch(reject).finally(forget)
    })
  }

  return (owner) => {
    const current = () => {
      const transaction = open.get(owner)
      transaction?.heard()
      return transaction?.scope ?? scope
    }
    const writing = <Result>(write: (scope: Scope) => Promise<Result>): Promise<Result> => {
      const reason = ended.get(owner)
      return reason ? Promise.reject(new Error(reason)) : write(current())
    }
    return {
      query: (sql, params) => current().query(sql, params),
      run: (sql, params) => writing((target) => target.run(sql, params)),
      transaction: (body) => writing((target) => target.transaction(body)),
      runBatch: (statements) => writing((target) => target.runBatch(statements)),
      async execute(sql) {
        if (BEGIN.test(sql)) return begin(owner)
        const ending = COMMIT.test(sql) ? 'commit' : ROLLBACK.test(sql) ? 'rollback' : null
        const reason = ending && ended.get(owner)
        if (reason) {
          ended.delete(owner)
          if (ending === 'commit') throw new Error(reason)
          return
        }
        const transaction = ending && open.get(owner)
        if (transaction) return transaction[ending]()
        // A window also sends this after a COMMIT that failed, which has rolled back already.
        if (ending === 'rollback') return
        return writing((target) => target.execute(sql))
      },
    }
  }
}
