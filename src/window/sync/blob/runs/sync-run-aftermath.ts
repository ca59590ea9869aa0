import { tellOfNewWords } from '#core/notes/index.ts'
import { tasksController } from '#core/tasks/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { toAbsoluteVaultPath } from '#shared/paths/index.ts'
import type { AccountInfo, ConflictResolution, StorageQuota, SyncRunSuccess } from '#shared/sync/service/index.ts'
import { fileExtensionToken } from './diagnostic-tokens.ts'
import { recordFinishedSyncRun } from './run-history.ts'
import type { SyncRunOutcome } from './run-outcome.ts'

interface AftermathOptions {
  result: SyncRunOutcome
  syncStartedAt: number
  fetchAccount(): Promise<void>
  fetchVaults(): Promise<void>
  getAccountInfo(): AccountInfo | null
  setQuotaExceeded(quota: StorageQuota): void
  /** Rejects if the records could not be read. */
  refreshConflicts(): Promise<void>
}

const MIB = 1024 ** 2

const nameOf = (path: string) => path.replace(/^\//, '').replace(/\.md$/i, '').split('/').at(-1) || 'file'

function conflictText([first, ...more]: ConflictResolution[]): string {
  if (more.length) return `${more.length + 1} conflicts detected - copies saved`
  const [kept, copied] = first!.originalKept === 'local' ? ['your', 'their'] : ['their', 'your']
  return `Conflict in ${nameOf(first!.originalPath)}: ${kept} version remains; ${copied} copy was saved`
}

async function tellConflicts({ conflictsResolved }: SyncRunSuccess, refreshConflicts: () => Promise<void>) {
  if (!conflictsResolved.length) return
  try {
    await refreshConflicts()
    const review = { label: 'Review', onPress: () => uiController.requestSettings('sync') }
    uiController.showToast(conflictText(conflictsResolved), 'warning', review)
  } catch {
    uiController.showToast(
      'Conflict copies and recovery records are safe, but Conflict Center could not refresh.',
      'error',
    )
  }
}

function tellProtected({ localFileChanges }: SyncRunSuccess) {
  const changed = localFileChanges.find(({ source }) => source === 'new_words')
  if (!changed) return
  const { vaultPath } = appStore.getState()
  if (vaultPath) void tellOfNewWords(toAbsoluteVaultPath(vaultPath, changed.path), `"${nameOf(changed.path)}"`)
}

function trackConflicts({ conflictsResolved, autoMerged }: SyncRunSuccess) {
  for (const { originalPath, originalKept } of conflictsResolved) {
    const file_type = fileExtensionToken(originalPath)
    trackEvent('sync_conflict_detected', { resolution: 'conflict_copy', original_kept: originalKept, file_type })
  }
  for (const path of autoMerged)
    trackEvent('sync_conflict_detected', { resolution: 'auto_merged', file_type: fileExtensionToken(path) })
}

async function refreshStorage({ push }: SyncRunSuccess, options: AftermathOptions) {
  if (!push.failed.some(({ code }) => code === 'quota_exceeded')) {
    if (push.uploaded.length || push.deleted.length) {
      void options.fetchAccount()
      void options.fetchVaults()
    }
    return
  }
  await options.fetchAccount()
  const account = options.getAccountInfo()
  if (!account) return
  const { plan = 'free', storageBytesUsed: used = 0, storageLimit: limit = null } = account
  options.setQuotaExceeded({ plan, used, limit })
  trackEvent('sync_quota_exceeded', {
    plan,
    used_mb: Math.round(used / MIB),
    limit_mb: limit === null ? -1 : Math.round(limit / MIB),
  })
}

/** Reports the result of a run to the user and to the rest of the window. */
export async function handleAftermath(options: AftermathOptions): Promise<void> {
  const { result, syncStartedAt } = options
  recordFinishedSyncRun({ result, syncStartedAt, finishedAt: Date.now() })
  if (!result.ok) return
  tellProtected(result)
  await tellConflicts(result, options.refreshConflicts)
  trackConflicts(result)
  await refreshStorage(result, options)
  if (result.stateSync?.applied) {
    await tasksController.keepUp().catch((error: unknown) => console.warn('[sync] the tasks are not current:', error))
  }
}
