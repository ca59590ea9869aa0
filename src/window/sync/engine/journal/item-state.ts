import type { Scope } from '#shared/database/index.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import type { ItemCapture } from '../codecs/item-capture.ts'
import type { ItemType, RejectionReason } from '../protocol/index.ts'
import { openIntent } from './apply-intents.ts'
import { baseline, version } from './captures.ts'
import { inRun } from './control.ts'
import { itemSummary } from './item-fingerprints.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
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
  const { itemType, generation, baseRevision, baseGeneration, baseRemoteRevision, pending, attention } =
    await itemSummary(tx, itemId)
  if (itemType === null) return null
  const base = { item_id: itemId, base_generation: baseGeneration, base_remote_revision: baseRemoteRevision }
  return {
    itemId,
    itemType,
    generation,
    baseRevision,
    current: captureFromRow(journal, await version(tx, itemId, generation)),
    base: await baseline(journal, tx, base),
    pending,
    attention,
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
  return inRun(journal, run, async (tx) => {
    const { currentMetadata, baseMetadata } = await itemSummary(tx, itemId)
    const intent = await openIntent(tx, itemId)
    return {
      metadata: [currentMetadata, baseMetadata].filter((text) => text !== null),
      paths: [intent?.source_path, intent?.target_path].filter((path) => typeof path === 'string'),
    }
  })
}
