import { sendWindowEvent } from '#core/registry/window-events.ts'
import { uiController } from '#core/workspace/index.ts'
import type { StorageQuota, SyncHealthReport } from '#shared/sync/service/index.ts'
import { isSameBinding, openBinding } from './open-vault.ts'
import type { LifecycleActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'
import { completeLogout } from './logout-flow.ts'

type Actions = Pick<
  LifecycleActions,
  | 'refreshVaultConnections'
  | 'refreshBindingControls'
  | 'refreshDestructiveActionStatus'
  | 'refreshSyncHealth'
  | 'refreshSyncActivityHistory'
  | 'persistQuotaSnapshot'
  | 'dismissQuotaToast'
>

const HISTORY_UNREADABLE = 'Sync activity history could not be read. Sync itself is unaffected.'

const EMPTY_HISTORY = {
  syncHistoryEntries: [],
  syncHistoryBinding: null,
  syncHistoryLoading: false,
  syncHistoryAvailable: true,
  syncHistoryError: null,
  syncHistoryIgnoredCorruptEntries: 0,
}

const quotaOf = ({ quota }: SyncHealthReport): StorageQuota | null =>
  quota && { plan: quota.plan, used: quota.used, limit: quota.limit }

/** What the main process knows of the blob engine's sync. */
export function lifecycleRefreshes(context: SessionContext): Actions {
  const { get, set, port } = context
  /** Two refreshes at a time show one notice. */
  const noticesUnderWay = new Set<number>()

  const confirm = async (refresh: () => Promise<unknown>): Promise<boolean> => {
    try {
      await refresh()
      return true
    } catch {
      return false
    }
  }

  async function noticeFullStorage(report: SyncHealthReport) {
    const { quota, binding } = report
    if (!quota || !binding || quota.noticeShownAt === quota.blockedAt || noticesUnderWay.has(quota.blockedAt)) return
    noticesUnderWay.add(quota.blockedAt)
    try {
      const { localPath, remoteVaultId } = binding
      if (!(await port().acknowledgeSyncQuotaNotice(localPath, remoteVaultId, quota.blockedAt))) return
      set({ syncHealthEvidence: { ...report, quota: { ...quota, noticeShownAt: quota.blockedAt } } })
      const review = { label: 'Review', onPress: () => sendWindowEvent('open-sync-settings') }
      uiController.showToast('Cloud storage is full. New changes are not syncing.', 'warning', review)
    } finally {
      noticesUnderWay.delete(quota.blockedAt)
    }
  }

  return {
    refreshVaultConnections: () => confirm(async () => set({ vaultConnections: await port().getVaultConnections() })),
    refreshBindingControls: () => confirm(async () => set(await port().getBindingControls())),

    refreshDestructiveActionStatus: () =>
      confirm(async () => {
        const status = await port().getDestructiveActionStatus()
        if (status?.kind === 'account_delete' && status.sessionCleared) completeLogout(context)
        else set({ destructiveActionStatus: status })
      }),

    async refreshSyncHealth() {
      try {
        const report = await port().getSyncHealthEvidence()
        if (!isSameBinding(report.binding, openBinding(get()))) {
          set({ syncHealthEvidence: { ...report, available: false } })
          return false
        }
        set({ syncHealthEvidence: report, quotaExceeded: quotaOf(report) })
        await noticeFullStorage(report)
        return report.available
      } catch {
        set({ syncHealthEvidence: null })
        return false
      }
    },

    async refreshSyncActivityHistory() {
      const binding = openBinding(get())
      set({ ...EMPTY_HISTORY, syncHistoryLoading: binding !== null })
      if (!binding) return true
      const list = await port()
        .listSyncActivityHistory(binding)
        .catch(() => ({ available: false, entries: [], ignoredCorruptEntries: 0 }))
      // Another vault was opened meanwhile.
      if (!isSameBinding(binding, openBinding(get()))) return false
      set({
        syncHistoryEntries: list.entries,
        syncHistoryBinding: binding,
        syncHistoryLoading: false,
        syncHistoryAvailable: list.available,
        syncHistoryError: list.available ? null : HISTORY_UNREADABLE,
        syncHistoryIgnoredCorruptEntries: list.ignoredCorruptEntries,
      })
      return list.available
    },

    async persistQuotaSnapshot(quota) {
      const binding = openBinding(get())
      if (!binding) return false
      const isStored = await port().setSyncQuotaSnapshot(binding.localPath, binding.remoteVaultId, quota)
      if (isStored) await get().refreshSyncHealth()
      return isStored
    },
    dismissQuotaToast: () => set({ quotaExceeded: null }),
  }
}
