import { createStateSyncClient, type ServiceAccess } from '#shared/sync/service/index.ts'
import { pullStateEntities, pushStateEntities, seedStateSyncQueue } from '../ground/index.ts'
import { throwIfCanceled } from './failure-code.ts'
import type { SyncRunOptions } from './types.ts'

/** Exchanges the settings and captures of the vault. */
export async function syncStateEntities(
  { db, vaultDir, vaultId, vaultKey, trigger, signal, settings }: SyncRunOptions,
  access: ServiceAccess,
  log: (text: string) => void,
) {
  const client = createStateSyncClient(access, { trigger })
  const context = { db, vaultDir, vaultId, vaultKey, client, signal, settings }
  const seeded = await seedStateSyncQueue(context, vaultId)
  if (seeded > 0) log(`backfilled ${seeded} action_items for initial state push`)
  throwIfCanceled(signal)
  const received = await pullStateEntities(context)
  const { pushed } = await pushStateEntities(context)
  return { pushed, ...received }
}
