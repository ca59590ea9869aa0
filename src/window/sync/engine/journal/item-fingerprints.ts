import type { Scope } from '#shared/database/index.ts'
import type { ItemType, RejectionReason } from '../protocol/index.ts'
import { inRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { hasPendingOperation, ITEMS_WITH_BASE } from './local-changes.ts'

/** An item by the fingerprints of its versions; null for a deleted one or none. */
export interface ItemFingerprints {
  /** Null when there is no such item. */
  itemType: ItemType | null
  generation: number
  baseRevision: number
  pending: boolean
  current: string | null
  base: string | null
}

interface ItemSummary extends ItemFingerprints {
  attention: RejectionReason | null
  baseGeneration: number | null
  baseRemoteRevision: number | null
  currentMetadata: string | null
  baseMetadata: string | null
}

/**
 * Returns an item without its contents. All steps of applying a change use the same statement, so that its result is
 * cached.
 */
export async function itemSummary(tx: Scope, itemId: string): Promise<ItemSummary> {
  const [row] = await tx.query<Omit<ItemSummary, 'pending'> & { pending: 0 | 1 }>(
    `SELECT i.item_type AS itemType, i.generation, i.base_revision AS baseRevision, i.attention,
      i.base_generation AS baseGeneration, i.base_remote_revision AS baseRemoteRevision,
      ${hasPendingOperation('i.item_id')} AS pending, iif(v.kind='put',v.fingerprint,NULL) AS current,
      iif(coalesce(own.kind,received.kind)='put',coalesce(own.fingerprint,received.fingerprint),NULL) AS base,
      v.metadata_ciphertext AS currentMetadata,
      coalesce(own.metadata_ciphertext,received.capture_json->>'$.metadata') AS baseMetadata
    FROM ${ITEMS_WITH_BASE} WHERE i.item_id=?`,
    [itemId],
  )
  if (row) return { ...row, pending: row.pending === 1 }
  return {
    itemType: null,
    generation: 0,
    baseRevision: 0,
    pending: false,
    current: null,
    base: null,
    attention: null,
    baseGeneration: null,
    baseRemoteRevision: null,
    currentMetadata: null,
    baseMetadata: null,
  }
}

export const itemFingerprints = (journal: JournalContext, run: RunToken, itemId: string): Promise<ItemFingerprints> =>
  inRun(journal, run, (tx) => itemSummary(tx, itemId))
