export type DestructiveActionKind = 'remote_vault_delete' | 'account_delete'

/** How far a deletion has got, with its rank. Phases of one rank are different ends of the same step. */
export const DESTRUCTIVE_PHASES = {
  prepared: 0,
  runs_stopped: 1,
  local_cleanup_failed: 1,
  local_cleanup_complete: 2,
  remote_call_started: 3,
  remote_call_failed: 3,
  remote_operation_unknown: 3,
  remote_reauthentication_required: 3,
  remote_delete_complete: 4,
} as const

export type DestructivePhase = keyof typeof DESTRUCTIVE_PHASES

export type DestructiveFailureCode =
  | 'operation_busy'
  | 'recovery_required'
  | 'scope_mismatch'
  | 'session_missing'
  | 'cancel_timeout'
  | 'local_cleanup_failed'
  | 'remote_delete_failed'
  | 'account_delete_failed'
  | 'session_cleanup_failed'
  | 'finalization_failed'

export interface DestructiveFailure {
  ok: false
  action: DestructiveActionKind
  code: DestructiveFailureCode
  /** "validation" while nothing was changed yet. */
  stage: DestructivePhase | 'validation'
  message: string
  retryable: boolean
  localCleanupCompleted: boolean
  remoteDeletionCompleted: boolean
  sessionCleared: false
}

export type DestructiveActionResult =
  | {
      ok: true
      action: DestructiveActionKind
      disposition: 'completed' | 'resumed'
      localCleanupCompleted: true
      remoteDeletionCompleted: true
      sessionCleared: boolean
    }
  | DestructiveFailure

export interface DestructiveActionStatus {
  kind: DestructiveActionKind
  phase: DestructivePhase | 'recovery_required'
  localCleanupCompleted: boolean
  remoteDeletionCompleted: boolean
  recoveryRequired: boolean
  blocksSync: boolean
  sessionCleared: boolean
}

const reached = (stage: DestructiveFailure['stage'], phase: DestructivePhase) =>
  stage !== 'validation' && phaseReached(stage, phase)

export const phaseReached = (phase: DestructivePhase, other: DestructivePhase) =>
  DESTRUCTIVE_PHASES[phase] >= DESTRUCTIVE_PHASES[other]

export const destructiveFailure = (
  action: DestructiveActionKind,
  code: DestructiveFailureCode,
  message: string,
  stage: DestructiveFailure['stage'] = 'validation',
): DestructiveFailure => ({
  ok: false,
  action,
  code,
  stage,
  message,
  retryable: code !== 'scope_mismatch' && code !== 'recovery_required',
  localCleanupCompleted: reached(stage, 'local_cleanup_complete'),
  remoteDeletionCompleted: reached(stage, 'remote_delete_complete'),
  sessionCleared: false,
})
