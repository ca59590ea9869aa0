import type { Scope } from '#shared/database/index.ts'
import { LONGEST_SYNC_TEXT, MOST_SYNC_ITEMS } from '#shared/sync/sync-size.ts'
import {
  CHECKPOINT_PAGE_LIMIT,
  type CheckpointItem,
  parseCheckpointPage,
  SYNC_PROTOCOL_ID,
  type SyncChange,
} from '../protocol/index.ts'
import { advanceApplied, control, inRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { insertChanges, withOwnOperations } from './receiving.ts'
import type { InboxRow } from './rows.ts'

/**
 * Returns all changes of a checkpoint: the latest one of each item, and for deleted items also the last one with a
 * content.
 */
export const checkpointChanges = (items: readonly CheckpointItem[]): SyncChange[] =>
  items.flatMap(({ head, lastPut }) => (lastPut ? [head, lastPut] : [head]))

/** Checks the items as the pages that they came in. `contradiction` is the code for a change that occurs twice. */
export function parseCheckpoint(
  { binding, limits }: JournalContext,
  headRevision: number,
  items: readonly unknown[],
  contradiction: string,
): CheckpointItem[] {
  const { scope } = binding
  const parsed: CheckpointItem[] = []
  let afterItemId = ''
  do {
    const page = items.slice(parsed.length, parsed.length + CHECKPOINT_PAGE_LIMIT)
    const last = page.at(-1) as CheckpointItem | undefined
    const answer = {
      protocol: SYNC_PROTOCOL_ID,
      scope,
      headRevision,
      afterItemId,
      throughItemId: last ? last.head.itemId : afterItemId,
      totalItems: items.length,
      hasMore: parsed.length + page.length < items.length,
      items: page,
    }
    const expected = { scope, headRevision, afterItemId, limit: CHECKPOINT_PAGE_LIMIT }
    const checked = parseCheckpointPage(answer, expected, limits)
    parsed.push(...checked.items)
    afterItemId = checked.throughItemId
  } while (parsed.length < items.length)

  const changes = checkpointChanges(parsed)
  const hasTwice = (field: 'revision' | 'operationId') =>
    new Set(changes.map((change) => change[field])).size < changes.length
  assertJournal(!hasTwice('revision') && !hasTwice('operationId'), contradiction)
  return parsed
}

/** The checkpoint must hold every item that this device knows from the cloud vault, and none of them older. */
async function checkIdentities(tx: Scope, heads: ReadonlyMap<string, SyncChange>): Promise<void> {
  const known = await tx.query<{ item_id: string; item_type: string; revision: number }>(
    `SELECT item_id, item_type, base_revision AS revision FROM sf_items WHERE base_revision>0
    UNION ALL SELECT item_id, change_json->>'$.itemType', max(revision) FROM sf_inbox GROUP BY item_id LIMIT ?`,
    [2 * MOST_SYNC_ITEMS + 1],
  )
  assertJournal(known.length <= 2 * MOST_SYNC_ITEMS, 'checkpoint-item-limit')
  for (const { item_id, item_type, revision } of known) {
    const head = heads.get(item_id)
    assertJournal(head?.itemType === item_type && head.revision >= revision, 'checkpoint-missing-identity')
  }
}

/** Stores the heads that the inbox lacks. */
async function insertHeads(journal: JournalContext, tx: Scope, heads: readonly SyncChange[]): Promise<void> {
  const stored = await tx.query<Pick<InboxRow, 'revision' | 'change_json'>>(
    'SELECT revision, change_json FROM sf_inbox WHERE revision IN (SELECT value FROM json_each(?))',
    [JSON.stringify(heads.map(({ revision }) => revision))],
  )
  const texts = new Map(stored.map(({ revision, change_json }) => [revision, change_json]))
  const isSame = (head: SyncChange) => texts.get(head.revision) === JSON.stringify(head)
  assertJournal(
    heads.every((head) => !texts.has(head.revision) || isSame(head)),
    'checkpoint-contradictory',
  )
  const added = heads.filter(({ revision }) => !texts.has(revision))
  await insertChanges(tx, await withOwnOperations(journal, tx, added))
}

/** Catches up with a cloud vault that no longer serves the changes since the last one received. */
export async function receiveCheckpoint(
  journal: JournalContext,
  token: RunToken,
  receivedCursor: number,
  headRevision: number,
  checkpoint: readonly CheckpointItem[],
): Promise<void> {
  assertJournal(Array.isArray(checkpoint) && checkpoint.length <= MOST_SYNC_ITEMS, 'checkpoint-item-limit')
  const items = parseCheckpoint(journal, headRevision, checkpoint, 'checkpoint-contradictory')
  const metadata = checkpointChanges(items).map((change) => (change.kind === 'put' ? change.metadataCiphertext : ''))
  const length = metadata.reduce((sum, text) => sum + text.length, 0)
  assertJournal(length <= LONGEST_SYNC_TEXT, 'checkpoint-metadata-limit')
  const heads = items.map(({ head }) => head)

  await inRun(journal, token, async (tx) => {
    const { received_cursor, observed_head } = await control(tx)
    assertJournal(received_cursor === receivedCursor && headRevision >= observed_head, 'stale-checkpoint')
    const sent = await tx.query("SELECT 1 FROM sf_operations WHERE state='pending' LIMIT 1")
    assertJournal(sent.length === 0, 'checkpoint-pending-receipt')
    await checkIdentities(tx, new Map(heads.map((head) => [head.itemId, head])))
    await insertHeads(journal, tx, heads)

    const list = JSON.stringify(heads.map(({ itemId, revision }) => ({ itemId, revision })))
    await tx.run(
      `INSERT INTO sf_checkpoint_heads (revision, checkpoint_cursor)
      SELECT value->>'revision', ? FROM json_each(?) WHERE 1 ON CONFLICT DO NOTHING`,
      [headRevision, list],
    )
    // The head replaces what came before it, except a change that may be being applied right now.
    await tx.run(
      `UPDATE sf_inbox SET applied=1 FROM json_each(?) head
      WHERE sf_inbox.applied=0 AND sf_inbox.item_id=head.value->>'itemId' AND sf_inbox.revision<head.value->>'revision'
        AND NOT EXISTS(SELECT 1 FROM sf_incoming r WHERE r.revision=sf_inbox.revision)`,
      [list],
    )
    const deleted = items.flatMap(({ head, lastPut }) =>
      lastPut ? [{ itemId: head.itemId, metadata: lastPut.metadataCiphertext }] : [],
    )
    await tx.run(
      `UPDATE sf_items SET last_remote_metadata=deleted.value->>'metadata' FROM json_each(?) deleted
      WHERE sf_items.item_id=deleted.value->>'itemId'`,
      [JSON.stringify(deleted)],
    )
    await tx.run('UPDATE sf_control SET received_cursor=?, observed_head=?, has_checked=1', [
      headRevision,
      headRevision,
    ])
    await advanceApplied(tx)
  })
}
