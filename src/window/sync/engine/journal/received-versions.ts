import type { ItemCapture } from '../codecs/item-capture.ts'
import { isIntegerIn, type SyncChange } from '../protocol/index.ts'
import { inRun, queryInRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { hasPendingOperation } from './local-changes.ts'
import type { IncomingRow, InboxRow } from './rows.ts'
import { type CaptureSnapshot, deserialize, type JournalCapture, snapshot } from './stored-capture.ts'

function isVersionOf(change: SyncChange, { kind }: ItemCapture, stored: CaptureSnapshot): boolean {
  if (change.kind === 'delete' || kind === 'delete') return change.kind === kind
  return (
    stored.hash === change.ciphertextSha256 &&
    stored.bytes === change.ciphertextBytes &&
    stored.metadata === change.metadataCiphertext &&
    JSON.stringify(stored.pathClaim) === JSON.stringify(change.pathClaim)
  )
}

/** Keeps the downloaded content of a received change until it can be applied. */
export async function stageIncoming(
  journal: JournalContext,
  run: RunToken,
  revision: number,
  capture: ItemCapture,
): Promise<void> {
  const stored = snapshot(journal, capture)
  const text = JSON.stringify({ kind: capture.kind, ...stored } satisfies JournalCapture)
  await inRun(journal, run, async (tx) => {
    const [received] = await tx.query<InboxRow>('SELECT * FROM sf_inbox WHERE revision=? AND applied=0', [revision])
    assertJournal(received, 'incoming-not-pending')
    assertJournal(isVersionOf(JSON.parse(received.change_json) as SyncChange, capture, stored), 'incoming-mismatch')
    const [staged] = await tx.query<{ same: 0 | 1 }>(
      'SELECT capture_json=? AS same FROM sf_incoming WHERE revision=?',
      [text, revision],
    )
    if (staged) {
      assertJournal(staged.same === 1, 'incoming-mismatch')
      return
    }
    await tx.run('INSERT INTO sf_incoming (revision, item_id, kind, fingerprint, capture_json) VALUES (?,?,?,?,?)', [
      revision,
      received.item_id,
      capture.kind,
      stored.fingerprint,
      text,
    ])
  })
}

/** The downloaded version of a received change, or null. */
export async function incoming(journal: JournalContext, run: RunToken, revision: number): Promise<ItemCapture | null> {
  const sql = 'SELECT capture_json FROM sf_incoming WHERE revision=?'
  const [row] = await queryInRun<Pick<IncomingRow, 'capture_json'>>(journal, run, sql, [revision])
  return row ? deserialize(journal, row.capture_json) : null
}

export async function isIncomingStaged(journal: JournalContext, run: RunToken, revision: number): Promise<boolean> {
  return (await queryInRun(journal, run, 'SELECT 1 FROM sf_incoming WHERE revision=?', [revision])).length > 0
}

export interface ReadyOptions {
  revision?: number
  /** Only files that have no operation on its way. */
  fileOnly?: boolean
}

/** The changes that may be applied next: the oldest of each item, unless the item has a conflict. */
export async function readyIncoming(
  journal: JournalContext,
  run: RunToken,
  limit = 100,
  { revision, fileOnly }: ReadyOptions = {},
): Promise<SyncChange[]> {
  assertJournal(isIntegerIn(limit, 1, 100), 'invalid-limit')
  assertJournal(revision === undefined || isIntegerIn(revision, 1), 'invalid-revision')
  const conditions = [
    'c.applied=0',
    'NOT EXISTS(SELECT 1 FROM sf_inbox e WHERE e.item_id=c.item_id AND e.applied=0 AND e.revision<c.revision)',
    "NOT EXISTS(SELECT 1 FROM sf_apply_intents a WHERE a.item_id=c.item_id AND a.state='review')",
  ]
  if (revision !== undefined) conditions.push('c.revision=?')
  if (fileOnly) conditions.push("c.change_json->>'$.itemType'='file'", `NOT ${hasPendingOperation('c.item_id')}`)
  const rows = await queryInRun<{ change_json: string }>(
    journal,
    run,
    `SELECT c.change_json FROM sf_inbox c WHERE ${conditions.join(' AND ')} ORDER BY c.revision LIMIT ?`,
    revision === undefined ? [limit] : [revision, limit],
  )
  return rows.map(({ change_json }) => JSON.parse(change_json) as SyncChange)
}
