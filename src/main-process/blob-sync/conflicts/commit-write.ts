import { orRequireRecovery, recordPullOperationCommit } from '../changes/index.ts'
import { clearSyncQueuePath, type SyncStateRow, upsertSyncStateRow } from '../ground/index.ts'
import type { PullWriteMutation, VaultMutationContext } from '../run/types.ts'

/** Stores what the file is now, together with the proof that this write brought it there. */
export async function commitWrite(
  { db, onLocalPathMutationCommitted }: VaultMutationContext,
  mutation: PullWriteMutation,
  row: SyncStateRow,
  failure: string,
): Promise<void> {
  await orRequireRecovery(failure, () =>
    db.transaction(async (scope) => {
      await upsertSyncStateRow(scope, row)
      if (row.sync_status === 'synced') await clearSyncQueuePath(scope, row.file_path, row.vault_id)
      await recordPullOperationCommit(scope, mutation)
    }),
  )
  await orRequireRecovery('A write pull operation committed but its recovery journal could not be retired.', () =>
    onLocalPathMutationCommitted(mutation),
  )
}
