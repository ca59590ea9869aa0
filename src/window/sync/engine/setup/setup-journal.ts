import type { StageHandle, SyncJournal } from '../journal/index.ts'
import type { CheckpointItem, SyncChange, VaultCreation } from '../protocol/index.ts'
import type { SetupPlan } from './setup-plan.ts'

export interface StoredSetup {
  plan: SetupPlan
  state: 'prepared' | 'initializing' | 'active'
  /** Says that the new cloud vault was created. */
  remote: VaultCreation | null
}

/** What a journal does for a connection that is being made. */
export type SetupJournal = Pick<SyncJournal, 'binding' | 'staging' | 'stageCapture' | 'stagedCapture'> & {
  setup(): Promise<StoredSetup | null>
  beginSetupPreparation(plan: SetupPlan, previousDigest?: string): Promise<StageHandle>
  prepareSetup(plan: SetupPlan, stage: StageHandle, previousDigest?: string): Promise<SetupPlan>
  activateSetup(
    planDigest: string,
    changes: SyncChange[],
    stage: StageHandle,
    checkpoint: CheckpointItem[],
  ): Promise<void>
}
