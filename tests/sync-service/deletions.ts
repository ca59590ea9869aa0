import { randomUUID } from 'node:crypto'
import type { AccountService } from './accounts.ts'
import type { Storage } from './storage.ts'
import type { VaultCatalogue } from './vaults.ts'

/** Accounts go at once, or, as with a busy service, some time after the request. */
export function accountDeletions(storage: Storage, accounts: AccountService, vaults: VaultCatalogue) {
  let held = false
  const finish = (account: string) => {
    vaults.deleteAll(account)
    accounts.delete(account)
    storage.run('UPDATE deletions SET done = 1 WHERE account = ?', account)
  }
  const status = (operation = '') => {
    const known = storage.row<{ done: number }>('SELECT done FROM deletions WHERE operation = ?', operation)
    return { status: known ? (known.done ? 'completed' : 'in_progress') : 'unknown' }
  }
  return {
    status,
    request(account: string, operation: string = randomUUID()) {
      storage.run('INSERT OR IGNORE INTO deletions VALUES (?, ?, 0)', operation, account)
      if (!held) finish(account)
      return status(operation)
    },
    hold() {
      held = true
    },
    finish() {
      held = false
      const waiting = storage.rows<{ account: string }>('SELECT DISTINCT account FROM deletions WHERE done = 0')
      for (const { account } of waiting) finish(account)
    },
  }
}
