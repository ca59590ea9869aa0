import {
  emptyHealthReport,
  isActiveRunState,
  type SkipRecord,
  type SyncHealthReport,
  type SyncRunSnapshot,
} from '#shared/sync/service/index.ts'
import { countText } from '../count-text.ts'
import type { ConnectionState } from '../transport/live-socket.ts'
import { collectEligibilityIssues } from './eligibility-issues.ts'

export type AuthStatus = 'logged_out' | 'authenticating' | 'confirmation_pending' | 'logged_in' | 'error'
/** The part of the sync settings that a status opens. */
export type SyncResolutionTarget = 'sync' | 'quota' | 'deletions' | 'conflicts' | 'skipped-files'

export type SyncStatusState =
  | 'syncing'
  | 'canceling'
  | 'blocked'
  | 'paused'
  | 'offline'
  | 'error'
  | 'pending'
  | 'degraded'
  | 'synced'

export interface SyncStatus extends Pick<SyncHealthReport, 'lastSuccessfulAt' | 'skippedFiles' | 'quota'> {
  state: SyncStatusState
  reason: string
  label: string
  /** The part of the settings that opens to resolve the problem. */
  resolutionTarget: SyncResolutionTarget | 'reauthenticate' | null
  pendingCount: number
  eligibilityIssues: SkipRecord[]
}

export interface SyncStatusInput {
  authStatus: AuthStatus
  /** The open folder has a cloud vault. */
  connected: boolean
  /** The vault password has not been typed since the sign-in. */
  locked: boolean
  lifecycleHydrated: boolean
  activeRun: SyncRunSnapshot | null
  rendererSyncing: boolean
  paused: boolean
  interrupted: boolean
  browserOnline: boolean
  wsReconnectExhausted: boolean
  wsReconnectExhaustedAt: number | null
  wsConnectionState: ConnectionState
  scheduled: boolean
  evidence: SyncHealthReport | null
}

type Finding = [
  state: SyncStatusState,
  reason: string,
  label: string,
  target?: SyncStatus['resolutionTarget'],
  pendingCount?: number,
]

/** What needs the user most comes first. */
function findStatus(input: SyncStatusInput, evidence: SyncHealthReport, issues: SkipRecord[]): Finding {
  const { activeRun } = input
  const { lastError } = evidence
  const work = waitingWork(evidence)
  if (activeRun?.state === 'cancel_requested') return ['canceling', 'cancel_requested', 'Canceling sync...']
  if ((activeRun && isActiveRunState(activeRun.state)) || input.rendererSyncing)
    return ['syncing', 'run_active', activeRun?.longRunning ? 'Sync still running...' : 'Syncing...']
  if (!input.lifecycleHydrated || !evidence.available)
    return ['blocked', 'status_unavailable', 'Sync status unavailable']
  if (input.authStatus !== 'logged_in') {
    const label = input.authStatus === 'error' ? 'Sign in again to resume sync' : 'Sign in to resume sync'
    return ['blocked', 'authentication_required', label, 'reauthenticate']
  }
  if (!input.connected) return ['blocked', 'not_connected', 'Sync not connected']
  if (input.paused) return ['paused', 'binding_paused', 'Automatic sync paused']
  if (input.interrupted) return ['blocked', 'interrupted_run', 'Sync interrupted - review required']
  // After a new sign-in, the last error is still that of the session before.
  if (input.locked) return ['blocked', 'vault_locked', 'Unlock Sync to continue']
  if (lastError?.code === 'auth')
    return ['blocked', 'authentication_required', 'Sign in again to resume sync', 'reauthenticate']
  if (lastError?.code === 'quota_exceeded') return ['blocked', 'quota_exceeded', 'Cloud storage is full', 'quota']

  const { pendingDeletionDecisions: decisions, conflicts, skippedFiles, partialFailureCount: failures } = evidence
  if (decisions > 0) {
    const label = countText(decisions, 'deletion choice need review', 'deletion choices need review')
    return ['blocked', 'deletion_review_required', label, 'deletions', decisions]
  }
  if (!input.browserOnline || lastError?.code === 'network') {
    const held = work + (evidence.needsReconciliation ? 1 : 0)
    const label = held
      ? `Offline - ${countText(held, 'change')} waiting to sync`
      : 'Offline - changes will sync when connected'
    return ['offline', 'network_unavailable', label, 'sync', held]
  }
  if (lastError && lastError.code !== 'canceled') return ['error', 'run_failed', 'Sync failed']
  if (evidence.needsReconciliation) {
    const label = 'Sync canceled - reconciliation required'
    return ['pending', 'reconciliation_required', label, 'sync', Math.max(1, work)]
  }
  if (conflicts > 0) {
    const label = countText(conflicts, 'conflict copy needs review', 'conflict copies need review')
    return ['degraded', 'conflicts_present', label, 'conflicts']
  }
  if (skippedFiles.length) {
    const label = countText(skippedFiles.length, 'large file was not synced', 'large files were not synced')
    return ['degraded', 'skipped_large_files', label, 'skipped-files']
  }
  if (evidence.eligibility?.hasUnresolvedItems || issues.length) {
    const label = countText(Math.max(1, issues.length), 'sync item needs attention', 'sync items need attention')
    return ['degraded', 'eligibility_unresolved', label, 'skipped-files']
  }
  if (failures > 0)
    return ['degraded', 'partial_failure', countText(failures, 'item could not sync', 'items could not sync')]
  return findLiveStatus(input, evidence, work)
}

/** Returns the status if there is no error: what still waits, and the state of the live connection. */
function findLiveStatus(input: SyncStatusInput, { lastSuccessfulAt }: SyncHealthReport, work: number): Finding {
  const { scheduled, wsConnectionState, wsReconnectExhausted, wsReconnectExhaustedAt } = input
  if (wsReconnectExhausted) {
    if (wsReconnectExhaustedAt && lastSuccessfulAt && lastSuccessfulAt >= wsReconnectExhaustedAt)
      return ['degraded', 'realtime_unavailable', 'Live updates unavailable - server sync is available']
    if (scheduled) return ['pending', 'work_pending', 'Checking the sync server...', 'sync', work]
    return ['error', 'realtime_unavailable', 'Live sync is unavailable']
  }
  if (scheduled || work) {
    const label = work ? `${countText(work, 'change')} waiting to sync` : 'Sync scheduled'
    return ['pending', 'work_pending', label, 'sync', work]
  }
  if (wsConnectionState === 'connecting' || wsConnectionState === 'reconnecting')
    return ['pending', 'work_pending', 'Restoring live updates...']
  if (!lastSuccessfulAt) return ['pending', 'initial_sync_pending', 'Ready for first sync']
  if (wsConnectionState === 'disconnected')
    return ['degraded', 'realtime_unavailable', 'Live updates disconnected - server sync is available']
  return ['synced', 'converged', 'Synced', null]
}

const waitingWork = ({ pendingUploads, pendingDownloads, retryQueue, stateQueue }: SyncHealthReport) =>
  pendingUploads + pendingDownloads + retryQueue + stateQueue

/** The one state that the user is shown, of all that the window knows of sync. */
export function makeSyncStatus(input: SyncStatusInput): SyncStatus {
  const evidence = input.evidence ?? emptyHealthReport(false)
  const eligibilityIssues = collectEligibilityIssues(evidence.eligibility)
  const [state, reason, label, resolutionTarget = 'sync', pendingCount = 0] = findStatus(
    input,
    evidence,
    eligibilityIssues,
  )
  const { lastSuccessfulAt, skippedFiles, quota } = evidence
  return {
    state,
    reason,
    label,
    resolutionTarget,
    pendingCount,
    lastSuccessfulAt,
    skippedFiles,
    quota,
    eligibilityIssues,
  }
}

const INSPECTION_TEXTS: Partial<Record<string, (place: string) => string>> = {
  remote_already_bound: (place) =>
    `This cloud vault is already connected to another local folder on this device${place}. Open that folder, disconnect it first, or connect from another device.`,
  path_conflict: (place) =>
    `This folder overlaps an existing synced folder${place}. Choose a separate folder outside the existing connection.`,
  recovery_required: () => 'Finish reviewing the interrupted sync connection before connecting another folder.',
  'invalid arguments': () => 'Yorv could not inspect this folder and cloud vault. Choose them again and retry.',
}

/** Why a folder can't be connected; the main process returns a code, often with the folder that is in the way. */
export function describeConnectionInspectionError(error: unknown): string {
  const text =
    error instanceof Error ? error.message : typeof error === 'string' ? error : 'Could not inspect the sync endpoints.'
  const [code = '', ...rest] = text.split(':')
  const detail = rest.join(':').trim()
  return INSPECTION_TEXTS[code]?.(detail && ` at ${detail}`) ?? text
}
