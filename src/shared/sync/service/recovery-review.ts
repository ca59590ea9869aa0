import type { BindingEndpoint } from './runs.ts'

/** Files that an interrupted run left half changed, and that changed again before it could be undone. */
export interface RecoveryReview extends BindingEndpoint {
  runId: string
  /** Vault-relative. */
  paths: string[]
}

/** The folder is absolute, and holds what was set aside; null when there was nothing. */
export type KeepWhatIsThereResult = { ok: true; folder: string | null } | { ok: false; error: string }
