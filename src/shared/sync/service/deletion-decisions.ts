import type { SyncBindingRef } from './binding-lease.ts'
import type { DeletionDirection } from './run-result.ts'

/** What the user may choose for a deletion that a run held back. */
export const DELETION_RESOLUTIONS = {
  'local-to-cloud': ['propagate-deletion', 'restore-locally'],
  'cloud-to-local': ['apply-deletion-locally', 'keep-locally-and-restore-cloud'],
} as const satisfies Record<DeletionDirection, readonly string[]>

export type DeletionResolution = (typeof DELETION_RESOLUTIONS)[DeletionDirection][number]

/** Deletions that wait for the same choice. */
export interface DeletionDecisionGroup extends SyncBindingRef {
  direction: DeletionDirection
  status: 'pending' | 'resolution_requested'
  resolutionAction: DeletionResolution | null
  paths: string[]
  pathCount: number
}

export interface DeletionDecisionRequest extends SyncBindingRef {
  direction: DeletionDirection
  action: DeletionResolution
  paths: string[]
}
