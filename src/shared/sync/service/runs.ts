import type { SyncCredentials } from './first-connection.ts'
import type { SyncRunSuccess } from './run-result.ts'
import type { TransportErrorCode } from './transport-error.ts'

/** A local folder bound to a cloud vault of the blob engine. */
export interface BindingEndpoint {
  localPath: string
  remoteVaultId: string
}

export const SYNC_RUN_TRIGGERS = [
  'manual',
  'file-change',
  'push-mutation',
  'startup',
  'app-resume',
  'ws-ping',
  'window-focus',
  'user-write',
  'remote-event',
  'unknown',
] as const

export type SyncRunTrigger = (typeof SYNC_RUN_TRIGGERS)[number]

export const SYNC_RUN_ERROR_CODES = [
  'network',
  'auth',
  'quota_exceeded',
  'encryption',
  'not_connected',
  'invalid_input',
  'canceled',
  'unknown',
] as const

/** What a run does, one after the other. */
export const SYNC_RUN_PHASES = [
  'prepare',
  'scan-local-before-pull',
  'pull-remote',
  'confirm-bulk-delete',
  'apply-remote-to-local',
  'resolve-conflicts',
  'scan-local-before-push',
  'push-local-to-remote',
  'state-sync',
  'finalize',
] as const

export type SyncRunState = 'running' | 'cancel_requested' | 'succeeded' | 'failed' | 'canceled'

export type SyncRunConnection = { kind: 'active' } | { kind: 'provisional'; setupId: string }

export interface SyncRunProgress {
  phase: 'pull' | 'push'
  current: number
  total: number
  path?: string
}

export interface SyncRunError {
  code: TransportErrorCode | (string & {})
  message: string
}

/** What came of a run. */
export type SyncRunResult = SyncRunSuccess | { ok: false; error: SyncRunError }

export interface SyncRunSnapshot extends BindingEndpoint {
  runId: string
  trigger: SyncRunTrigger
  state: SyncRunState
  startedAt: number
  updatedAt: number
  /** Whether the run has taken more than five minutes. */
  longRunning: boolean
  connection: SyncRunConnection
  phase?: string
  progress?: SyncRunProgress
  cancelRequestedAt?: number
  result?: SyncRunResult
  completedAt?: number
}

export const isActiveRunState = (state: SyncRunState) => state === 'running' || state === 'cancel_requested'

export type SyncStartResult =
  | { ok: true; disposition: 'started' | 'joined'; run: SyncRunSnapshot }
  | { ok: false; code: string; message: string; activeRun?: SyncRunSnapshot }

export type SyncCancelResult =
  | { ok: true; disposition: 'cancel_requested' | 'already_requested' | 'already_terminal'; run: SyncRunSnapshot }
  | { ok: false; code: 'run_not_found'; message: string }

export interface SyncRunStartRequest extends SyncCredentials {
  vaultId?: string
  trigger?: SyncRunTrigger
  connection?: SyncRunConnection
}

/** The result of a call that starts a run and waits for its end. */
export type SyncNowResult = SyncRunSuccess | { ok: false; error: string; code?: string }
