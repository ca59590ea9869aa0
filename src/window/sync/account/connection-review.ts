import type { BindingEndpoint, SyncRunSnapshot } from '#shared/sync/service/index.ts'

export interface ConnectionSetup extends BindingEndpoint {
  id: string
  mode: 'current_folder' | 'separate_folder'
  remoteVaultName: string
  stage: string
  runId?: string
}

/** What the first sync of a folder would do; the user confirms it. */
export interface ConnectionReview {
  setup: ConnectionSetup
  [more: string]: unknown
}

export interface ConnectionCompletion extends BindingEndpoint {
  state: 'activated'
  setupId: string
  message?: string
  [more: string]: unknown
}

export type ConnectionSetupStatus =
  | {
      state: 'running' | 'cancel_requested' | 'review_required' | 'recovery_required' | 'failed' | 'canceled'
      setup: ConnectionSetup
      run?: SyncRunSnapshot | null
      message?: string
    }
  | ConnectionCompletion
