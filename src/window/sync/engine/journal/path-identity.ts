import { isUuidV4 } from '#shared/sync/binding/index.ts'
import type { ItemCapture } from '../codecs/item-capture.ts'
import { isSha256Hex, type SyncChange } from '../protocol/index.ts'
import { captureIn, version } from './captures.ts'
import { inRun, queryInRun } from './control.ts'
import { itemState, type ItemState } from './item-state.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { hasOpenApply } from './local-changes.ts'
import { incomingAncestor } from './receiving.ts'
import type { InboxRow, ItemRow } from './rows.ts'

/** A device sends what it did at once in a row, deletions first. */
const NEAR = 500

/** Versions that claimed a path, through an index that only these very words can use. */
const CLAIMS = `sf_versions v INDEXED BY sf_versions_path_history JOIN sf_items i USING (item_id)
  WHERE v.kind='put' AND json_extract(v.path_claim_json,'$.leaf')=?
    AND i.item_type='file' AND i.superseded_by IS NULL`

/** The items that ever were at the path: none, one, or two of several. */
export async function filePathOwners(
  journal: JournalContext,
  run: RunToken,
  leaf: string,
): Promise<{ itemId: string; metadata: string }[]> {
  assertJournal(isSha256Hex(leaf), 'invalid-path-claim')
  return queryInRun(
    journal,
    run,
    `SELECT itemId, metadata FROM (SELECT v.item_id AS itemId, v.metadata_ciphertext AS metadata, min(v.generation)
      FROM ${CLAIMS} GROUP BY v.item_id LIMIT 2)`,
    [leaf],
  )
}

/** Whether another file than the item's is at the path by now. */
export async function isPathTaken(
  journal: JournalContext,
  run: RunToken,
  leaf: string,
  exceptItemId: string,
): Promise<boolean> {
  const sql = `SELECT 1 FROM ${CLAIMS} AND v.generation=i.generation AND i.item_id<>? LIMIT 1`
  return (await queryInRun(journal, run, sql, [leaf, exceptItemId])).length > 0
}

/** The files that devices have created around a revision of the cloud vault. */
export const filesCreatedNear = (
  journal: JournalContext,
  run: RunToken,
  revision: number,
): Promise<{ itemId: string; metadataCiphertext: string }[]> =>
  queryInRun(
    journal,
    run,
    `SELECT item_id AS itemId, change_json->>'$.metadataCiphertext' AS metadataCiphertext FROM sf_inbox
    WHERE revision BETWEEN ? AND ? AND change_json->>'$.itemType'='file' AND change_json->>'$.kind'='put'
      AND change_json->>'$.parentRevision'=0`,
    [revision - NEAR, revision + NEAR],
  )

/** Whether no file had the path yet when the item got the version that both sides have in common. */
export async function isPathNewSince(
  journal: JournalContext,
  run: RunToken,
  leaf: string,
  itemId: string,
): Promise<boolean> {
  const known = await queryInRun(
    journal,
    run,
    `SELECT 1 FROM ${CLAIMS} AND EXISTS(SELECT 1 FROM sf_inbox c
      WHERE c.revision=(SELECT max(revision) FROM sf_inbox WHERE item_id=i.item_id
        AND revision<=(SELECT base_revision FROM sf_items WHERE item_id=?))
      AND c.change_json->>'$.pathClaim.leaf'=?) LIMIT 1`,
    [leaf, itemId, leaf],
  )
  return known.length === 0
}

/** The file at the path that the cloud vault has never had, other than `exceptItemId`. */
export async function unpublishedAtPath(
  journal: JournalContext,
  run: RunToken,
  leaf: string,
  exceptItemId: string,
): Promise<ItemState | null> {
  assertJournal(isSha256Hex(leaf), 'invalid-path-claim')
  return inRun(journal, run, async (tx) => {
    const found = await tx.query<{ item_id: string }>(
      `SELECT i.item_id FROM ${CLAIMS} AND v.generation=i.generation AND i.item_id<>? AND i.base_revision=0
        AND NOT EXISTS(SELECT 1 FROM sf_inbox c WHERE c.item_id=i.item_id) AND NOT ${hasOpenApply('i.item_id')}
      LIMIT 2`,
      [leaf, exceptItemId],
    )
    assertJournal(found.length < 2, 'ambiguous-path-identity')
    return found[0] ? itemState(journal, tx, found[0].item_id) : null
  })
}

/**
 * A file was received for a path that holds a local one, never published: the local one becomes a version of the
 * received item, so that the two can be compared and merged.
 */
export const adoptPathIdentity = (
  journal: JournalContext,
  run: RunToken,
  revision: number,
  localItemId: string,
  localGeneration: number,
  capture: ItemCapture,
): Promise<void> =>
  inRun(journal, run, async (tx) => {
    const leaf = capture.kind === 'put' ? capture.pathClaim?.leaf : undefined
    assertJournal(leaf && isUuidV4(localItemId), 'invalid-path-adoption')
    const [received] = await tx.query<InboxRow>('SELECT * FROM sf_inbox WHERE revision=? AND applied=0', [revision])
    assertJournal(received, 'incoming-not-pending')
    const change = JSON.parse(received.change_json) as SyncChange
    const isCreation =
      change.kind === 'put' &&
      change.itemType === 'file' &&
      change.itemId !== localItemId &&
      change.pathClaim?.leaf === leaf &&
      (await incomingAncestor(tx, received, 0))
    assertJournal(isCreation, 'invalid-path-adoption')
    const staged = await tx.query('SELECT 1 FROM sf_incoming WHERE revision=?', [revision])
    assertJournal(staged.length === 1, 'incoming-not-staged')

    const [local] = await tx.query<ItemRow>('SELECT * FROM sf_items WHERE item_id=?', [localItemId])
    const isUnchanged =
      local?.generation === localGeneration &&
      local.base_revision === 0 &&
      local.superseded_by === null &&
      local.item_type === 'file'
    assertJournal(isUnchanged, 'adoption-source-changed')
    const { kind, path_claim_json } = await version(tx, localItemId, localGeneration)
    const claim = JSON.parse(path_claim_json) as { leaf: string } | null
    assertJournal(kind === 'put' && claim?.leaf === leaf, 'adoption-path-changed')
    const settled = await tx.query(
      `SELECT 1 WHERE NOT EXISTS(SELECT 1 FROM sf_operations WHERE item_id=? AND state IN ('pending','accepted'))
        AND NOT EXISTS(SELECT 1 FROM sf_inbox WHERE item_id=?)
        AND NOT EXISTS(SELECT 1 FROM sf_apply_intents WHERE item_id IN (?,?))
        AND NOT EXISTS(SELECT 1 FROM sf_items WHERE item_id=?)`,
      [localItemId, localItemId, localItemId, change.itemId, change.itemId],
    )
    assertJournal(settled.length === 1, 'adoption-requires-settled-create')

    await captureIn(journal, tx, change.itemId, 'file', capture)
    await tx.run('UPDATE sf_items SET superseded_by=?, attention=NULL WHERE item_id=?', [change.itemId, localItemId])
  })
