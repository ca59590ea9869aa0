import type { ReviewView } from '../apply/index.ts'
import type { ReviewChoice } from '../journal/index.ts'
import type { SetupTarget } from '../setup/index.ts'

/** What the engine needs of the signed-in account. */
export interface EngineSession {
  userId: string
  email: string
  sessionToken: string
  vaultKey: Uint8Array | null
  wrappedVaultKey: Uint8Array | null
  encryptionSalt: Uint8Array | null
}

export interface WakeOptions {
  /** Milliseconds; 650 unless given. */
  delay?: number
  /** Whether files may have changed; true unless given. */
  invalidate?: boolean
  /** Absolute paths; without them any file may have changed. */
  paths?: string[]
}

/** What the screens can ask for. A call that fails has stored its code in foundationSyncStore. */
export interface FoundationSync {
  bind(session: EngineSession | null, serverOrigin: string, vaultPath: string | null): Promise<void>
  refreshVaults(): Promise<void>
  preview(target: SetupTarget): Promise<void>
  /** Compares again what was approved, but not finished. */
  reviewPrepared(): Promise<void>
  /** Approves the preview shown, or finishes a prepared connection, and syncs. */
  connect(): Promise<void>
  wake(options?: WakeOptions): void
  resume(): void
  syncNow(): Promise<void>
  retry(): Promise<void>
  pause(paused: boolean): Promise<void>
  /** Stops syncing the folder, connected or only prepared. */
  disconnect(): Promise<void>
  review(): Promise<void>
  reviewNext(): Promise<void>
  reviewPrevious(): Promise<void>
  reviewCase(caseId: string): Promise<void>
  reviewVersion(view: ReviewView, versionId: string): Promise<void>
  resolve(view: ReviewView, choice: ReviewChoice): Promise<void>
}
