import type { Scope } from '#shared/database/index.ts'
import { normalizeSyncPath } from '#shared/paths/index.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import type { ItemCapture } from '../codecs/item-capture.ts'
import { isIntegerIn, type SyncChange } from '../protocol/index.ts'
import { assertRun, inRun } from './control.ts'
import { itemSummary } from './item-fingerprints.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { incomingAncestor } from './receiving.ts'
import { type CapturedIncoming, INCOMING_CAPTURE, stagedVersion } from './received-versions.ts'
import type { ApplyIntentRow, InboxRow } from './rows.ts'
import { deserialize, serialize } from './stored-capture.ts'

const REVIEW_REASONS = [
  'diverged',
  'path_occupied',
  'preimage_changed',
  'publication_changed',
  'generation_changed',
  'artifact_changed',
  'missing_source',
  'unsupported_path',
] as const
/** Why a received change needs the user. */
export type ReviewReason = (typeof REVIEW_REASONS)[number]

export const LOCATIONS = ['source', 'target', 'quarantine', 'stage'] as const
/**
 * The place of an unexpected file: at one of the two paths, among the files that were moved away, or among those that
 * are not in place yet.
 */
export type ObservationLocation = (typeof LOCATIONS)[number]

interface ApplyInputs {
  id: string
  revision: number
  /** The item as it was when the decision was made; both 0 if there was none. */
  expectedGeneration: number
  expectedBaseRevision: number
  /** The local version that the change replaces. */
  before: ItemCapture | null
  /** Another file at the target path. */
  targetBefore: ItemCapture | null
  /** Local and received changes in one, to be written in place of the received version. */
  merged: ItemCapture | null
  sourcePath: string | null
  targetPath: string | null
}

export interface ApplyRequest extends Omit<ApplyInputs, 'merged'> {
  merged?: ItemCapture | null
  review?: ReviewReason | null
}

/** Everything on which applying a received change depends. It is stored before any file is changed. */
export interface ApplyIntent extends ApplyInputs {
  itemId: string
  state: ApplyIntentRow['state']
  reason: ReviewReason | null
  incoming: ItemCapture
}

export function validateReason(reason: unknown): asserts reason is ReviewReason {
  assertJournal(REVIEW_REASONS.includes(reason as ReviewReason), 'invalid-review-reason')
}

const contentOf = (capture: ItemCapture | null) => (capture?.kind === 'put' ? capture.fingerprint : null)

async function readApply(journal: JournalContext, tx: Scope, row: ApplyIntentRow): Promise<ApplyIntent> {
  const [received] = await tx.query<CapturedIncoming>(INCOMING_CAPTURE, [row.revision])
  assertJournal(received, 'missing-incoming-snapshot')
  const read = (text: string | null) => (text === null ? null : deserialize(journal, text))
  return {
    id: row.id,
    revision: row.revision,
    itemId: row.item_id,
    expectedGeneration: row.expected_generation,
    expectedBaseRevision: row.expected_base_revision,
    before: read(row.before_json),
    targetBefore: read(row.target_before_json),
    merged: read(row.merged_json),
    sourcePath: row.source_path,
    targetPath: row.target_path,
    state: row.state,
    reason: row.reason as ReviewReason | null,
    incoming: deserialize(journal, received.capture_json),
  }
}

export async function openIntent(tx: Scope, itemId: string): Promise<ApplyIntentRow | undefined> {
  const sql = "SELECT * FROM sf_apply_intents WHERE item_id=? AND state IN ('prepared','review')"
  return (await tx.query<ApplyIntentRow>(sql, [itemId]))[0]
}

/** What is under way for the item, also if it waits for the user. */
export async function applyIntent(journal: JournalContext, run: RunToken, itemId: string): Promise<ApplyIntent | null> {
  await assertRun(journal, run)
  const row = await openIntent(journal.db, itemId)
  return row ? readApply(journal, journal.db, row) : null
}

function assertPath(path: string | null): void {
  const isSound = path === null || (path.length <= 4096 && normalizeSyncPath(path) === path)
  assertJournal(isSound, 'invalid-apply-path')
}

function assertMerge(request: ApplyRequest, isFile: boolean, incoming: string | null): void {
  const { merged, targetBefore, sourcePath, targetPath } = request
  const isMergeable = isFile ? targetPath !== null : sourcePath === null && targetPath === null
  assertJournal(merged?.kind === 'put' && incoming && !targetBefore && isMergeable, 'invalid-merge-input')
}

/** Stores the intent. One that has been stored under the id is returned, so that a repeated step does no harm. */
export async function prepareApply(
  journal: JournalContext,
  run: RunToken,
  request: ApplyRequest,
): Promise<ApplyIntent> {
  const { id, revision, expectedGeneration, expectedBaseRevision, sourcePath, targetPath } = request
  const isSound = isUuidV4(id) && isIntegerIn(expectedGeneration, 0) && isIntegerIn(expectedBaseRevision, 0)
  assertJournal(isSound, 'invalid-apply-input')
  assertPath(sourcePath)
  assertPath(targetPath)
  const write = (capture: ItemCapture | null | undefined) => (capture ? serialize(journal, capture) : null)
  const row = {
    id,
    revision,
    expected_generation: expectedGeneration,
    expected_base_revision: expectedBaseRevision,
    before_json: write(request.before),
    target_before_json: write(request.targetBefore),
    merged_json: write(request.merged),
    source_path: sourcePath,
    target_path: targetPath,
  }
  let review = request.review ?? null
  if (review !== null) validateReason(review)

  return inRun(journal, run, async (tx) => {
    const [received] = await tx.query<InboxRow>('SELECT * FROM sf_inbox WHERE revision=? AND applied=0', [revision])
    assertJournal(received, 'incoming-not-pending')
    const staged = await stagedVersion(tx, revision)
    assertJournal(staged, 'incoming-not-staged')
    const incoming = staged.content
    const [stored] = await tx.query<ApplyIntentRow>('SELECT * FROM sf_apply_intents WHERE id=?', [id])
    if (stored) {
      const isSame = (Object.keys(row) as (keyof typeof row)[]).every((column) => stored[column] === row[column])
      assertJournal(isSame, 'apply-id-reused')
      return readApply(journal, tx, stored)
    }

    const change = JSON.parse(received.change_json) as SyncChange
    const item = await itemSummary(tx, change.itemId)
    assertJournal(!item.pending, 'pending-outgoing-operation')
    const isExpected = item.generation === expectedGeneration && item.baseRevision === expectedBaseRevision
    assertJournal(isExpected, 'apply-precondition-changed')
    const follows = await incomingAncestor(tx, received, expectedBaseRevision)
    const isSameType = item.itemType === null || item.itemType === change.itemType
    assertJournal(follows && isSameType, 'incoming-ancestry-not-applied')
    // The local file was never sent, so only the user may delete it.
    if (expectedBaseRevision === 0 && change.kind === 'delete' && item.current !== null) review = 'diverged'
    assertJournal(staged.isLater === 0, 'earlier-incoming-not-applied')
    if (review === null) assertJournal(contentOf(request.before) === item.current, 'unrecorded-preimage')
    if (request.merged) {
      assertJournal(review === null, 'invalid-merge-input')
      assertMerge(request, change.itemType === 'file', incoming)
    } else if (review === null) {
      const { current, base } = item
      const isOneSided = current === base || incoming === base || incoming === current
      assertJournal(isOneSided && !request.targetBefore, 'apply-needs-review')
    }

    const intent: ApplyIntentRow = {
      ...row,
      item_id: change.itemId,
      state: review === null ? 'prepared' : 'review',
      reason: review,
    }
    const columns = Object.keys(intent)
    tx.finish([
      {
        sql: `INSERT INTO sf_apply_intents (${columns.join(',')}) VALUES (${columns.map(() => '?').join(',')})`,
        params: Object.values(intent) as (string | number | null)[],
      },
    ])
    return readApply(journal, tx, intent)
  })
}
