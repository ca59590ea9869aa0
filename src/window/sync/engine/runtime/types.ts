import type { RegistryEntry } from '#shared/sync/binding/index.ts'
import type { EngineSession } from '../control/foundation-sync-types.ts'
import type { SyncPassResult } from '../passes/results.ts'
import type {
  ConnectionPreviewRecord,
  JournalStatus,
  ReviewCase,
  ReviewChoice,
  ReviewView,
  SetupTarget,
  VaultListEntry,
} from '../passes/pending-types.ts'

export interface RunToken {
  bindingId: string
  generation: number
}

/** A connected folder, open for work. It closes itself when account or folder change. */
export interface BindingLease {
  journal: {
    status(): Promise<JournalStatus>
    setup(): Promise<{ state: string } | null>
    setPaused(paused: boolean): Promise<void>
    beginRun(): Promise<RunToken>
    retryRecoverableRejections(run: RunToken): Promise<void>
  }
  sync(force: boolean, onSyncing: () => void): Promise<SyncPassResult>
  /** Forgets what was known of these absolute paths, or of all. */
  invalidateObservation(paths?: string[]): void
  reconcile: {
    list(run: RunToken, after: string, limit: number): Promise<ReviewCase[]>
    preview(run: RunToken, caseId: string, versionId?: string): Promise<ReviewView>
    resolve(
      run: RunToken,
      decision: { id: string; caseId: string; token: string; choice: ReviewChoice },
    ): Promise<{ outcome: string; paths: string[] }>
  }
  close(): Promise<void>
}

export interface ConnectionPreviewHandle {
  preview(): Promise<ConnectionPreviewRecord>
  /** Approves what was shown under this digest. */
  prepare(digest: string): Promise<RegistryEntry>
  close(): Promise<void>
}

/** The engine for one signed-in account. */
export interface FoundationRuntime {
  adoptAuthenticatedSession(session: EngineSession, serverOrigin: string): Promise<void>
  signOut(): Promise<void>
  listRemoteVaults(): Promise<VaultListEntry[]>
  findBinding(vaultPath: string): Promise<{ binding: RegistryEntry | null; obstacle: RegistryEntry | null }>
  retireBinding(bindingId: string): Promise<void>
  openConnectionPreview(vaultPath: string, target: SetupTarget): Promise<ConnectionPreviewHandle>
  openPreparedConnectionPreview(bindingId: string): Promise<ConnectionPreviewHandle>
  resumeSetupPreparation(bindingId: string): Promise<void>
  preparedTarget(bindingId: string): Promise<SetupTarget['kind']>
  createPreparedRemote(bindingId: string): Promise<void>
  activatePrepared(bindingId: string): Promise<void>
  openBinding(bindingId: string): Promise<BindingLease>
  close(): Promise<void>
}
