import type { Scope } from '../../database/types.ts'
import { keepTurnShort } from '../../vault/files/index.ts'
import type { SyncStateRow } from '../ground/types.ts'

/** A row of sync_state without its text and key, which for a whole vault would fill the memory. */
export type TrackedRow = Omit<SyncStateRow, 'wrapped_dek' | 'ancestor_content'>

const COLUMNS = 'file_path, vault_id, blob_id, local_version, remote_version, local_hash, last_synced_at, sync_status'

export async function listTrackedRows(db: Scope, vaultId: string): Promise<TrackedRow[]> {
  await keepTurnShort()
  return db.query<TrackedRow>(`SELECT ${COLUMNS} FROM sync_state WHERE vault_id = ?`, [vaultId])
}
