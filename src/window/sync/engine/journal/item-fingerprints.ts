import type { Scope } from '#shared/database/index.ts'
import type { ItemType } from '../protocol/index.ts'
import { queryInRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { hasPendingOperation, ITEMS_WITH_BASE } from './local-changes.ts'

/** An item by the fingerprints of its versions; null for a deleted one or none. */
export interface ItemFingerprints {
  itemType: ItemType | null
  generation: number
  baseRevision: number
  pending: boolean
  current: string | null
  base: string | null
}

export async function itemFingerprints(tx: Scope, itemId: string): Promise<ItemFingerprints> {
  const [row] = await tx.query<Omit<ItemFingerprints, 'pending'> & { pending: 0 | 1 }>(
    `SELECT i.item_type AS itemType, i.generation, i.base_revision AS baseRevision,
      ${hasPendingOperation('i.item_id')} AS pending, iif(v.kind='put',v.fingerprint,NULL) AS current,
      iif(coalesce(own.kind,received.kind)='put',coalesce(own.fingerprint,received.fingerprint),NULL) AS base
    FROM ${ITEMS_WITH_BASE} WHERE i.item_id=?`,
    [itemId],
  )
  if (row) return { ...row, pending: row.pending === 1 }
  return { itemType: null, generation: 0, baseRevision: 0, pending: false, current: null, base: null }
}

/** Whether another file than the item's is at the path by now. */
export async function isPathTaken(
  journal: JournalContext,
  run: RunToken,
  leaf: string,
  exceptItemId: string,
): Promise<boolean> {
  const found = await queryInRun(
    journal,
    run,
    `SELECT 1 FROM sf_versions v INDEXED BY sf_versions_path_history JOIN sf_items i USING (item_id, generation)
    WHERE v.kind='put' AND json_extract(v.path_claim_json,'$.leaf')=? AND i.superseded_by IS NULL AND i.item_id<>?`,
    [leaf, exceptItemId],
  )
  return found.length > 0
}
