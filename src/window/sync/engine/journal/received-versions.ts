import type { Scope } from '#shared/database/index.ts'
import type { ItemCapture } from '../codecs/item-capture.ts'
import { isIntegerIn, type SyncChange } from '../protocol/index.ts'
import { assertRun, inRun, queryInRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { hasPendingOperation, isInReview, isPostponed } from './local-changes.ts'
import type { IncomingRow, InboxRow } from './rows.ts'
import { type CaptureSnapshot, deserialize, type JournalCapture, snapshot } from './stored-capture.ts'

export type CapturedIncoming = Pick<IncomingRow, 'capture_json'>
/** Callers share this statement, so that its cached result can be used again. */
export const INCOMING_CAPTURE = 'SELECT capture_json FROM sf_incoming WHERE revision=?'

function isVersionOf(change: SyncChange, { kind }: ItemCapture, stored: CaptureSnapshot): boolean {
  if (change.kind === 'delete' || kind === 'delete') return change.kind === kind
  return (
    stored.hash === change.ciphertextSha256 &&
    stored.bytes === change.ciphertextBytes &&
    stored.metadata === change.metadataCiphertext &&
    JSON.stringify(stored.pathClaim) === JSON.stringify(change.pathClaim)
  )
}

/** The downloaded content of a received change. */
export interface DownloadedVersion {
  revision: number
  capture: ItemCapture
}

/** Keeps downloaded contents until they can be applied. */
export async function stageIncoming(
  journal: JournalContext,
  run: RunToken,
  versions: readonly DownloadedVersion[],
): Promise<void> {
  const texts = versions.map(({ revision, capture }) => {
    const stored = snapshot(journal, capture)
    return {
      revision,
      capture,
      stored,
      text: JSON.stringify({ kind: capture.kind, ...stored } satisfies JournalCapture),
    }
  })
  await inRun(journal, run, async (tx) => {
    const rows = await tx.query<InboxRow & { staged_json: string | null }>(
      `SELECT c.*, r.capture_json AS staged_json FROM sf_inbox c LEFT JOIN sf_incoming r USING (revision)
      WHERE c.applied=0 AND c.revision IN (SELECT value FROM json_each(?))`,
      [JSON.stringify(versions.map(({ revision }) => revision))],
    )
    for (const { revision, capture, stored, text } of texts) {
      const received = rows.find((row) => row.revision === revision)
      assertJournal(received, 'incoming-not-pending')
      assertJournal(isVersionOf(JSON.parse(received.change_json) as SyncChange, capture, stored), 'incoming-mismatch')
      if (received.staged_json !== null) {
        assertJournal(received.staged_json === text, 'incoming-mismatch')
        continue
      }
      tx.finish([
        {
          sql: 'INSERT INTO sf_incoming (revision, item_id, kind, fingerprint, capture_json) VALUES (?,?,?,?,?)',
          params: [revision, received.item_id, capture.kind, stored.fingerprint, text],
        },
      ])
    }
  })
}

/**
 * Returns the fingerprint of a downloaded version (null for a deletion), and whether an earlier version of the item
 * still waits.
 */
export async function stagedVersion(
  tx: Scope,
  revision: number,
): Promise<{ content: string | null; isLater: 0 | 1 } | undefined> {
  const [row] = await tx.query<{ content: string | null; isLater: 0 | 1 }>(
    `SELECT iif(r.kind='put',r.fingerprint,NULL) AS content, EXISTS(SELECT 1 FROM sf_inbox e
      WHERE e.item_id=r.item_id AND e.applied=0 AND e.revision<r.revision) AS isLater
    FROM sf_incoming r WHERE r.revision=?`,
    [revision],
  )
  return row
}

/** Returns the downloaded version of a received change, or null. */
export async function incoming(journal: JournalContext, run: RunToken, revision: number): Promise<ItemCapture | null> {
  const [row] = await queryInRun<CapturedIncoming>(journal, run, INCOMING_CAPTURE, [revision])
  return row ? deserialize(journal, row.capture_json) : null
}

/** Returns the encrypted contents of downloaded versions by their revisions. */
export async function incomingContents(
  journal: JournalContext,
  run: RunToken,
  revisions: readonly number[],
): Promise<Map<number, Uint8Array>> {
  const rows = await queryInRun<CapturedIncoming & { revision: number }>(
    journal,
    run,
    'SELECT revision, capture_json FROM sf_incoming WHERE revision IN (SELECT value FROM json_each(?))',
    [JSON.stringify(revisions)],
  )
  return new Map(
    rows.map(({ revision, capture_json }) => {
      const capture = deserialize(journal, capture_json)
      assertJournal(capture.kind === 'put', 'damaged-snapshot')
      return [revision, capture.ciphertext]
    }),
  )
}

export async function isIncomingStaged(journal: JournalContext, run: RunToken, revision: number): Promise<boolean> {
  await assertRun(journal, run)
  return (await stagedVersion(journal.db, revision)) !== undefined
}

/**
 * The revision at which the cloud vault had shown the version `c` before, or null. A device seals each version that it
 * publishes anew, so one that comes again could bring back old words, also those of a note that was protected since. Of a
 * file that was deleted before this device was connected, the journal knows only the last version.
 */
export const REPLAYED = `(SELECT max(e.revision) FROM sf_inbox e LEFT JOIN sf_items known ON known.item_id=e.item_id
  WHERE e.item_id=c.item_id AND e.revision<c.revision AND c.change_json->>'$.metadataCiphertext'=
    iif(e.change_json->>'$.kind'='delete', known.last_remote_metadata, e.change_json->>'$.metadataCiphertext'))`

export async function replayedRevision(journal: JournalContext, run: RunToken, revision: number) {
  const sql = `SELECT ${REPLAYED} AS replayed FROM sf_inbox c WHERE c.revision=?`
  const [row] = await queryInRun<{ replayed: number | null }>(journal, run, sql, [revision])
  return row?.replayed ?? null
}

/** Returns the changes that can be applied next: the oldest of each item, unless the item has a conflict. */
export async function readyIncoming(
  journal: JournalContext,
  run: RunToken,
  limit = 100,
  /** With `fileOnly`, returns only files for which no operation is being sent. */
  { fileOnly = false } = {},
): Promise<SyncChange[]> {
  assertJournal(isIntegerIn(limit, 1, 100), 'invalid-limit')
  const conditions = [
    'c.applied=0',
    'NOT EXISTS(SELECT 1 FROM sf_inbox e WHERE e.item_id=c.item_id AND e.applied=0 AND e.revision<c.revision)',
    `NOT ${isInReview('c.item_id')}`,
    `NOT ${isPostponed('c.item_id')}`,
  ]
  if (fileOnly) conditions.push("c.change_json->>'$.itemType'='file'", `NOT ${hasPendingOperation('c.item_id')}`)
  const rows = await queryInRun<{ change_json: string }>(
    journal,
    run,
    `SELECT c.change_json FROM sf_inbox c WHERE ${conditions.join(' AND ')} ORDER BY c.revision LIMIT ?`,
    [JSON.stringify(journal.postponed), limit],
  )
  return rows.map(({ change_json }) => JSON.parse(change_json) as SyncChange)
}
