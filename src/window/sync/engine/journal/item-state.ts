import type { Scope } from '#shared/database/index.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import type { ItemCapture } from '../codecs/item-capture.ts'
import type { ItemType, RejectionReason } from '../protocol/index.ts'
import { baseline, version } from './captures.ts'
import { inRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { hasPendingOperation } from './local-changes.ts'
import type { ItemRow } from './rows.ts'
import { captureFromRow } from './stored-capture.ts'

export interface ItemState {
  itemId: string
  itemType: ItemType
  generation: number
  /** 0 when the cloud vault does not have the item. */
  baseRevision: number
  current: ItemCapture
  /** The version that the current one builds on. */
  base: ItemCapture | null
  /** An operation waits for its receipt. */
  pending: boolean
  /** Why the service refused the item. */
  attention: RejectionReason | null
}

export async function itemState(journal: JournalContext, tx: Scope, itemId: string): Promise<ItemState | null> {
  const [item] = await tx.query<ItemRow & { pending: 0 | 1 }>(
    `SELECT i.*, ${hasPendingOperation('i.item_id')} AS pending FROM sf_items i WHERE i.item_id=?`,
    [itemId],
  )
  if (!item) return null
  return {
    itemId,
    itemType: item.item_type,
    generation: item.generation,
    baseRevision: item.base_revision,
    current: captureFromRow(journal, await version(tx, itemId, item.generation)),
    base: await baseline(journal, tx, item),
    pending: item.pending === 1,
    attention: item.attention,
  }
}

export const item = (journal: JournalContext, run: RunToken, itemId: string): Promise<ItemState | null> =>
  inRun(journal, run, (tx) => itemState(journal, tx, itemId))

/** What names the paths that applying a change to the item can touch. */
export async function fileApplyScope(
  journal: JournalContext,
  run: RunToken,
  itemId: string,
): Promise<{ metadata: string[]; paths: string[] }> {
  assertJournal(isUuidV4(itemId), 'invalid-item-id')
  const [row] = await inRun(journal, run, (tx) =>
    tx.query<Record<'current' | 'base' | 'source' | 'target', string | null>>(
      `SELECT v.metadata_ciphertext AS current, a.source_path AS source, a.target_path AS target,
        coalesce(own.metadata_ciphertext, r.capture_json->>'$.metadata') AS base
      FROM (SELECT ? AS item_id) wanted
      LEFT JOIN sf_items i ON i.item_id=wanted.item_id
      LEFT JOIN sf_versions v ON v.item_id=i.item_id AND v.generation=i.generation
      LEFT JOIN sf_versions own ON own.item_id=i.item_id AND own.generation=i.base_generation
      LEFT JOIN sf_incoming r ON r.revision=i.base_remote_revision
      LEFT JOIN sf_apply_intents a ON a.item_id=wanted.item_id AND a.state IN ('prepared','review')`,
      [itemId],
    ),
  )
  const { current, base, source, target } = row!
  return {
    metadata: [current, base].filter((text) => text !== null),
    paths: [source, target].filter((path) => path !== null),
  }
}
