import type { SyncResult } from '#shared/sync/service/index.ts'
import type { Context } from '../start/context.ts'
import type { SyncProjections } from '../sync-host/projections/index.ts'
import { createWeeklyVaultBackup } from '../vault/backup/index.ts'

const RETRY_MS = 60 * 60_000

/** The page asks after each sync pass that left nothing to do, so a failed backup must not be repeated at once. */
export function registerWeeklyBackup({
  channels,
  index,
  getMainPage,
  getVaultPath,
  isVaultConnected,
}: Pick<Context, 'channels' | 'index' | 'getMainPage' | 'getVaultPath'> & Pick<SyncProjections, 'isVaultConnected'>) {
  const failures = new Map<string, number>()
  let running: Promise<SyncResult> | null = null

  async function backUp(): Promise<SyncResult> {
    const vault = getVaultPath()
    if (!vault || !(await isVaultConnected())) return { ok: false, error: 'vault_not_connected' }
    if (Date.now() - (failures.get(vault) ?? -Infinity) < RETRY_MS) return { ok: false, error: 'backup_failed' }
    const isDone = await createWeeklyVaultBackup(vault, {
      getPreference: index.getPreference,
      setPreference: index.storePreference,
    })
    if (isDone) failures.delete(vault)
    else failures.set(vault, Date.now())
    return isDone ? { ok: true } : { ok: false, error: 'backup_failed' }
  }

  channels.handle('sync-back-up-vault', (page) => {
    if (page !== getMainPage()) return { ok: false, error: 'vault_not_connected' }
    running ??= backUp().finally(() => {
      running = null
    })
    return running
  })
}
