import { createCallbackDb } from './callback-db.ts'
import { getTransactionScope } from './index-scope.ts'
import type { CallbackDb, Connection } from './types.ts'
import { createAuditObserver, createStateSyncObserver, notifyStateSyncQueued } from './write-observers.ts'

/** The index database as services get it, with all observers of its writes. */
export function wireDatabase(
  connection: Connection,
  announceQueued: () => void,
  getRemoteVaultId: () => string | null,
): CallbackDb | null {
  try {
    const scope = getTransactionScope(connection)
    const db = createCallbackDb(scope)
    db.onWrite(notifyStateSyncQueued(announceQueued))
    db.onWrite(createStateSyncObserver(db, getRemoteVaultId))
    db.onAnyWrite(createAuditObserver(scope))
    return db
  } catch (error) {
    console.error('[Main] CallbackDb wiring failed:', error)
    return null
  }
}
