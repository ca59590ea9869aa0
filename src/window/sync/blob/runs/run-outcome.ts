import {
  SYNC_RUN_ERROR_CODES,
  type SyncRunError,
  type SyncRunResult,
  type SyncRunSuccess,
} from '#shared/sync/service/index.ts'

export interface SyncRunFailure {
  ok: false
  error: string
  code?: string
  canceled?: true
}

/** What the window keeps of a run that has ended. */
export type SyncRunOutcome = SyncRunSuccess | SyncRunFailure

const CODES: readonly string[] = SYNC_RUN_ERROR_CODES

function codeOf(error: unknown, message: string): string {
  const { code } = (error ?? {}) as { code?: unknown }
  if (typeof code === 'string' && CODES.includes(code)) return code
  if (message === 'vault_not_connected') return 'not_connected'
  return /network|fetch failed|offline/i.test(message) ? 'network' : 'unknown'
}

export function failureForError(error: unknown): SyncRunFailure {
  const message = error instanceof Error ? error.message : 'sync failed'
  return { ok: false, error: message, code: codeOf(error, message) }
}

const SETUP_CODES: Partial<Record<string, string>> = {
  vault_not_connected: 'not_connected',
  no_vault_path: 'not_connected',
  invalid_input: 'invalid_input',
  endpoint_mismatch: 'invalid_input',
}

/** The code of a run that the main process refused to start. */
export const mapSyncSetupError = (code: string): string => SETUP_CODES[code] ?? 'unknown'

export const failureOfRun = ({ message, code }: SyncRunError, canceled = false): SyncRunFailure => ({
  ok: false,
  error: message,
  code,
  ...(canceled && { canceled }),
})

export const outcomeOfRun = (result: SyncRunResult, canceled = false): SyncRunOutcome =>
  result.ok ? result : failureOfRun(result.error, canceled)
