import type { Scope } from '#shared/database/index.ts'
import type { ItemCapture } from '../codecs/item-capture.ts'
import type { ItemType } from '../protocol/index.ts'
import { LOCATIONS, type ObservationLocation, type ReviewReason, validateReason } from './apply-intents.ts'
import { capturedColumns, VERSION_COLUMNS } from './captures.ts'
import { advanceApplied, assertRun, inRun } from './control.ts'
import { type ItemFingerprints, itemFingerprints } from './item-fingerprints.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import type { ApplyIntentRow, ApplyObservationRow } from './rows.ts'
import { deserialize, serialize } from './stored-capture.ts'

/** Which version becomes the local one; in each case the received one becomes its base. */
export type CommitMode = 'adopt' | 'merge' | 'keep_local'

/** An intent without the contents of its versions. */
interface IntentVersions extends Pick<ApplyIntentRow, 'id' | 'revision' | 'item_id' | 'state'> {
  expected_generation: number
  expected_base_revision: number
  merged: 'put' | 'delete' | null
  isOccupied: 0 | 1
}

async function intentVersions(tx: Scope, id: string): Promise<IntentVersions | undefined> {
  const [row] = await tx.query<IntentVersions>(
    `SELECT id, revision, item_id, state, expected_generation, expected_base_revision,
      merged_json->>'$.kind' AS merged, target_before_json IS NOT NULL AS isOccupied
    FROM sf_apply_intents WHERE id=?`,
    [id],
  )
  return row
}

/** Fails unless the intent is still to be carried out on the very item that it was made for. */
async function applyPrecondition(tx: Scope, intent: IntentVersions | undefined) {
  assertJournal(intent?.state === 'prepared', 'apply-not-pending')
  const item = await itemFingerprints(tx, intent.item_id)
  const isUnchanged =
    item.generation === intent.expected_generation && item.baseRevision === intent.expected_base_revision
  assertJournal(isUnchanged && !item.pending, 'apply-precondition-changed')
  return { intent, item }
}

export async function assertApply(journal: JournalContext, run: RunToken, id: string): Promise<void> {
  await assertRun(journal, run)
  await applyPrecondition(journal.db, await intentVersions(journal.db, id))
}

function suits(mode: CommitMode, item: ItemFingerprints, incoming: string | null, isMerged: boolean): boolean {
  const { itemType, current, base } = item
  if (mode === 'adopt') return current === base || current === incoming
  if (itemType === null) return false
  if (mode === 'keep_local') return incoming === base || incoming === current
  return isMerged && incoming !== null && (itemType === 'state' || (current !== null && base !== null))
}

/** Ends the intent once its files are in place: the received revision becomes the item's base. */
export const commitApply = (journal: JournalContext, run: RunToken, id: string, mode: CommitMode): Promise<void> =>
  inRun(journal, run, async (tx) => {
    const stored = await intentVersions(tx, id)
    if (stored?.state === 'committed') return
    const { intent, item } = await applyPrecondition(tx, stored)
    assertJournal(['adopt', 'merge', 'keep_local'].includes(mode), 'invalid-apply-mode')
    assertJournal((intent.merged !== null) === (mode === 'merge'), 'merge-mode-mismatch')
    const { revision, item_id: itemId } = intent
    const [received] = await tx.query<{ itemType: ItemType; content: string | null }>(
      `SELECT c.change_json->>'$.itemType' AS itemType, iif(r.kind='put',r.fingerprint,NULL) AS content
      FROM sf_inbox c JOIN sf_incoming r USING (revision) WHERE revision=? AND c.applied=0`,
      [revision],
    )
    assertJournal(received, 'incoming-not-pending')
    assertJournal(suits(mode, item, received.content, intent.merged === 'put'), 'apply-needs-review')
    assertJournal(intent.isOccupied === 0, 'occupied-target-needs-review')

    if (mode !== 'keep_local') {
      const generation = item.generation + 1
      assertJournal(Number.isSafeInteger(generation), 'generation-exhausted')
      await tx.run(
        `INSERT INTO sf_items (item_id, item_type, generation) VALUES (?,?,?)
        ON CONFLICT (item_id) DO UPDATE SET generation=excluded.generation`,
        [itemId, received.itemType, generation],
      )
      const [column, table, key] =
        mode === 'merge' ? ['merged_json', 'sf_apply_intents', 'id'] : ['capture_json', 'sf_incoming', 'revision']
      await tx.run(
        `INSERT INTO sf_versions (${VERSION_COLUMNS}) SELECT item_id, ?, ${capturedColumns(column!)}
        FROM ${table} WHERE ${key}=?`,
        [generation, mode === 'merge' ? id : revision],
      )
    }
    await setRemoteBase(tx, itemId, revision)
    await tx.run("UPDATE sf_apply_intents SET state='committed', reason=NULL WHERE id=?", [id])
    await tx.run('UPDATE sf_inbox SET applied=1 WHERE revision=?', [revision])
    await advanceApplied(tx)
  })

export async function setRemoteBase(tx: Scope, itemId: string, revision: number): Promise<void> {
  await tx.run(
    `UPDATE sf_items SET base_revision=?, base_generation=NULL, base_remote_revision=?, attention=NULL
    WHERE item_id=?`,
    [revision, revision, itemId],
  )
}

async function moveToReview(tx: Scope, id: string, reason: ReviewReason): Promise<void> {
  const { changes } = await tx.run(
    "UPDATE sf_apply_intents SET state='review', reason=? WHERE id=? AND state IN ('prepared','review')",
    [reason, id],
  )
  assertJournal(changes === 1, 'apply-not-pending')
}

export async function requireApplyReview(
  journal: JournalContext,
  run: RunToken,
  id: string,
  reason: ReviewReason,
): Promise<void> {
  validateReason(reason)
  await inRun(journal, run, (tx) => moveToReview(tx, id, reason))
}

/** Keeps what was found in the way, so that the user can choose it, too. */
export async function preserveApplyObservation(
  journal: JournalContext,
  run: RunToken,
  id: string,
  location: ObservationLocation,
  capture: ItemCapture,
  reason: ReviewReason,
): Promise<void> {
  validateReason(reason)
  assertJournal(LOCATIONS.includes(location), 'invalid-observation-location')
  const text = serialize(journal, capture)
  await inRun(journal, run, async (tx) => {
    await moveToReview(tx, id, reason)
    await tx.run(
      `INSERT INTO sf_apply_observations (intent_id, location, fingerprint, capture_json) VALUES (?,?,?,?)
      ON CONFLICT DO NOTHING`,
      [id, location, capture.kind === 'put' ? capture.fingerprint : 'delete', text],
    )
  })
}

export const applyObservations = (
  journal: JournalContext,
  run: RunToken,
  id: string,
): Promise<{ location: ObservationLocation; capture: ItemCapture }[]> =>
  inRun(journal, run, async (tx) => {
    const rows = await tx.query<ApplyObservationRow>(
      'SELECT * FROM sf_apply_observations WHERE intent_id=? ORDER BY location, fingerprint',
      [id],
    )
    return rows.map(({ location, capture_json }) => ({ location, capture: deserialize(journal, capture_json) }))
  })
