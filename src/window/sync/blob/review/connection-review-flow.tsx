import { useEffect, useState } from 'react'
import { notesController } from '#core/notes/index.ts'
import { refreshBus, vaultController } from '#core/vault/index.ts'
import type { BindingEndpoint, ConnectionCompletion } from '#shared/sync/service/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { isSameBinding, openBinding, openVaultPath } from '../../account/open-vault.ts'
import { ConnectionReviewDialog } from './connection-review-dialog.tsx'
import { FirstSyncCompleteDialog, FirstSyncRecoveryDialog, FirstSyncRunDialog } from './first-sync-dialogs.tsx'

const POLL_MS = 400

interface ConnectionReviewFlowProps {
  /** The user has read what the first sync did. */
  onActivated?(binding: BindingEndpoint): void
  /** The review was canceled, or the setup discarded. */
  onCanceled?(): void
}

const attempt = (action: Promise<unknown>) =>
  action.then(
    () => true,
    // The store holds the reason.
    () => false,
  )

/** The dialogs of a first connection: review, run, recovery, summary. */
export function ConnectionReviewFlow({ onActivated, onCanceled }: ConnectionReviewFlowProps) {
  const store = syncSessionStore()
  const { pendingConnectionReview: review, connectionSetupStatus: status, connectionCompletion: completion } = store
  const shown = { busy: store.connectionSetupBusy, error: store.connectionSetupError }
  const running = status?.state === 'running' || status?.state === 'cancel_requested' ? status : null
  const isRunning = running !== null

  useEffect(() => {
    void syncSessionStore.getState().refreshPendingConnection()
  }, [])
  useEffect(() => {
    if (!isRunning) return
    let isOver = false
    let timer: ReturnType<typeof setTimeout>
    // Not before the last answer: one that comes late would open the summary again.
    const wait = () => {
      if (!isOver) timer = setTimeout(ask, POLL_MS)
    }
    const ask = () => void syncSessionStore.getState().refreshPendingConnection().then(wait, wait)
    wait()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [isRunning])

  async function cancel() {
    if ((await attempt(store.cancelPendingConnection())) && !running) onCanceled?.()
  }
  async function chooseFolder() {
    const folder = await vaultController.selectFolder()
    if (folder) await attempt(store.previewSeparateConnection(folder))
  }

  if (completion) return <Completion key={completion.setupId} completion={completion} onActivated={onActivated} />
  if (review)
    return (
      <ConnectionReviewDialog
        {...shown}
        review={review}
        status={running}
        onCancel={() => void cancel()}
        onConfirm={() => void attempt(store.confirmPendingConnection())}
        onChooseSeparateFolder={() => void chooseFolder()}
        onCreateNewRemoteVault={() => void attempt(store.createNewRemoteVaultForPendingConnection())}
      />
    )
  if (running) return <FirstSyncRunDialog {...shown} status={running} onCancel={() => void cancel()} />
  if (status?.state === 'review_required' || status?.state === 'recovery_required')
    return (
      <FirstSyncRecoveryDialog
        {...shown}
        status={status}
        onAction={(action) =>
          void attempt(store.recoverPendingConnection(action)).then(
            (isDone) => isDone && action === 'discard' && onCanceled?.(),
          )
        }
      />
    )
  return null
}

const NOT_REFRESHED =
  'Sync finished, but Yorv could not refresh this folder yet. Keep this window open and try Done again.'

interface CompletionProps extends Pick<ConnectionReviewFlowProps, 'onActivated'> {
  completion: ConnectionCompletion
}

function Completion({ completion, onActivated }: CompletionProps) {
  const store = syncSessionStore()
  const [isFinishing, setFinishing] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [isReviewing, setReviewing] = useState(false)
  const [isLoading, setLoading] = useState(false)
  const { localPath, remoteVaultId } = completion
  const binding = { localPath, remoteVaultId }
  const isOurs = (conflict: { localVaultPath: string; remoteVaultId: string }) =>
    isSameBinding({ localPath: conflict.localVaultPath, remoteVaultId: conflict.remoteVaultId }, binding)

  async function finish() {
    setFinishing(true)
    setError(null)
    try {
      const folder = isSameBinding(openBinding(store), binding) ? openVaultPath()! : localPath
      if (!(await refreshBus.refresh(folder))) await notesController.refreshVault(folder)
      await store.clearConnectionCompletion()
      if (!syncSessionStore.getState().connectionCompletion) onActivated?.(binding)
    } catch (failure) {
      console.error('[sync] the connected folder could not be refreshed:', failure)
      setError(NOT_REFRESHED)
    }
    setFinishing(false)
  }
  async function review() {
    setReviewing(true)
    setLoading(true)
    await store.refreshConflicts(binding)
    setLoading(false)
  }

  const { selectedConflict: selected } = store
  return (
    <FirstSyncCompleteDialog
      completion={completion}
      busy={store.connectionSetupBusy || isFinishing}
      error={error ?? store.connectionSetupError}
      conflicts={
        isReviewing
          ? {
              conflicts: store.unresolvedConflicts.filter(isOurs),
              selected: selected && isOurs(selected.record) ? selected : null,
              busy: store.conflictCenterBusy || isLoading,
              available: store.conflictCenterAvailable,
              error: store.conflictCenterError,
              onReview: (id) => store.loadConflictDetail(id, binding),
              onResolve: (id, choice) => store.resolveConflict(id, choice, binding),
            }
          : null
      }
      onReviewConflicts={() => void review()}
      onBackToSummary={() => setReviewing(false)}
      onDone={() => void finish()}
    />
  )
}
