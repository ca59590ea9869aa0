import type { Pages } from '../channels/index.ts'
import {
  type CallbackDb,
  type Connection,
  createAuditObserver,
  createCallbackDb,
  createStateSyncObserver,
  getTransactionScope,
  notifyStateSyncQueued,
} from '../database/index.ts'

/** The index database as services get it, with everybody who wants to hear of its writes. */
export function wireDatabase(
  connection: Connection,
  pages: Pages,
  getRemoteVaultId: () => string | null,
): CallbackDb | null {
  try {
    const scope = getTransactionScope(connection)
    const db = createCallbackDb(scope)
    db.onWrite(notifyStateSyncQueued(() => pages.broadcast('state-sync-queued')))
    db.onWrite(createStateSyncObserver(db, getRemoteVaultId))
    db.onAnyWrite(createAuditObserver(scope))
    return db
  } catch (error) {
    console.error('[Main] CallbackDb wiring failed:', error)
    return null
  }
}
