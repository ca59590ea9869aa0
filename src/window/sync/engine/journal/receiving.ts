import type { Scope } from '#shared/database/index.ts'
import { isIntegerIn, parseChangesPage, type SyncChange } from '../protocol/index.ts'
import { advanceApplied, control, inRun, queryInRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { skipOutdated } from './outdated-changes.ts'
import { checkEcho, receiptOf, requestOf } from './outgoing.ts'
import type { InboxRow, OperationRow } from './rows.ts'

interface NewChange {
  change: SyncChange
  isApplied: boolean
  isInitialHead?: boolean
}

const INSERT_PAGE = 500

export async function insertChanges(tx: Scope, changes: readonly NewChange[]): Promise<void> {
  for (let start = 0; start < changes.length; start += INSERT_PAGE) {
    const rows = changes.slice(start, start + INSERT_PAGE).map(({ change, isApplied, isInitialHead }) => ({
      ...change,
      text: JSON.stringify(change),
      applied: Number(isApplied),
      head: Number(isInitialHead ?? false),
    }))
    await tx.run(
      `INSERT INTO sf_inbox (revision, item_id, operation_id, change_json, initial_head, applied)
      SELECT value->>'revision', value->>'itemId', value->>'operationId', value->>'text', value->>'head',
        value->>'applied' FROM json_each(?)`,
      [JSON.stringify(rows)],
    )
  }
}

/** The changes with whether one's own accepted operation made them, which have nothing left to apply. */
export async function withOwnOperations(
  journal: JournalContext,
  tx: Scope,
  changes: readonly SyncChange[],
): Promise<NewChange[]> {
  const operations = await tx.query<OperationRow>(
    'SELECT * FROM sf_operations WHERE operation_id IN (SELECT value FROM json_each(?))',
    [JSON.stringify(changes.map(({ operationId }) => operationId))],
  )
  const own = new Map(operations.map((operation) => [operation.operation_id, operation]))
  return changes.map((change) => {
    const operation = own.get(change.operationId)
    if (operation) checkEcho(change, requestOf(journal, operation), receiptOf(operation))
    return { change, isApplied: operation?.state === 'accepted' }
  })
}

/** Fails unless each change follows the last one received of its item. */
async function checkAncestry(tx: Scope, changes: readonly SyncChange[]): Promise<void> {
  const latest = new Map<string, Pick<SyncChange, 'revision' | 'itemType'>>()
  const received = await tx.query<{ change_json: string }>(
    `SELECT c.change_json FROM json_each(?) e JOIN sf_inbox c
      ON c.revision=(SELECT max(revision) FROM sf_inbox WHERE item_id=e.value)`,
    [JSON.stringify([...new Set(changes.map(({ itemId }) => itemId))])],
  )
  for (const { change_json } of received) {
    const change = JSON.parse(change_json) as SyncChange
    latest.set(change.itemId, change)
  }
  for (const change of changes) {
    const parent = latest.get(change.itemId)
    const follows = change.parentRevision === (parent?.revision ?? 0)
    assertJournal(follows && (!parent || parent.itemType === change.itemType), 'broken-item-ancestry')
    latest.set(change.itemId, change)
  }
}

/** Fails if a number is another change's now that the service had given to a version of this device, and has lost since. */
async function checkReceipts(tx: Scope, changes: readonly NewChange[]): Promise<void> {
  const [first, last] = [changes[0]!, changes.at(-1)!]
  const own = await tx.query<{ revision: number }>(
    'SELECT base_revision AS revision FROM sf_items WHERE base_generation IS NOT NULL AND base_revision BETWEEN ? AND ?',
    [first.change.revision, last.change.revision],
  )
  const published = new Set(own.map(({ revision }) => revision))
  const isKept = changes.every(({ change, isApplied }) => isApplied || !published.has(change.revision))
  assertJournal(isKept, 'contradictory-page')
}

async function checkReplay(tx: Scope, changes: readonly SyncChange[]): Promise<void> {
  const [first] = changes
  if (!first) return
  const stored = await tx.query<Pick<InboxRow, 'revision' | 'change_json'>>(
    'SELECT revision, change_json FROM sf_inbox WHERE revision BETWEEN ? AND ?',
    [first.revision, changes.at(-1)!.revision],
  )
  const texts = new Map(stored.map(({ revision, change_json }) => [revision, change_json]))
  for (const change of changes) {
    assertJournal(texts.get(change.revision) === JSON.stringify(change), 'contradictory-page')
  }
}

/** Stores a page of the cloud vault's changes. A page that was stored already may come again. */
export async function receive(
  journal: JournalContext,
  token: RunToken,
  afterCursor: number,
  limit: number,
  answer: unknown,
): Promise<void> {
  const page = parseChangesPage(answer, { scope: journal.binding.scope, afterCursor, limit }, journal.limits)
  const { throughCursor, headRevision, changes } = page
  await inRun(journal, token, async (tx) => {
    const { received_cursor } = await control(tx)
    const isReplay = afterCursor < received_cursor && throughCursor <= received_cursor
    assertJournal(isReplay || afterCursor === received_cursor, 'stale-page')
    if (isReplay) {
      await checkReplay(tx, changes)
    } else if (changes.length > 0) {
      await checkAncestry(tx, changes)
      const received = await withOwnOperations(journal, tx, changes)
      await checkReceipts(tx, received)
      await insertChanges(tx, received)
      await skipOutdated(
        tx,
        changes.map(({ itemId }) => itemId),
      )
    }
    await tx.run(
      'UPDATE sf_control SET received_cursor=max(received_cursor,?), observed_head=max(observed_head,?), has_checked=1',
      [throughCursor, headRevision],
    )
    await advanceApplied(tx)
  })
}

/** Takes the last received change once more. Fails if its number is another one's now. */
export async function checkLastReceived(journal: JournalContext, token: RunToken, answer: unknown): Promise<void> {
  const { received_cursor } = await control(journal.db)
  const expected = { scope: journal.binding.scope, afterCursor: received_cursor - 1, limit: 1 }
  const [last] = parseChangesPage(answer, expected, journal.limits).changes
  const sql = 'SELECT operation_id FROM sf_inbox WHERE revision=?'
  const [known] = await queryInRun<Pick<InboxRow, 'operation_id'>>(journal, token, sql, [received_cursor])
  assertJournal(!known || known.operation_id === last?.operationId, 'contradictory-page')
}

/** The changes that wait to be applied, in the order of their revisions. */
export async function inbox(journal: JournalContext, token: RunToken, limit = 100): Promise<SyncChange[]> {
  assertJournal(isIntegerIn(limit, 1, 100), 'invalid-limit')
  const rows = await inRun(journal, token, (tx) =>
    tx.query<{ change_json: string }>('SELECT change_json FROM sf_inbox WHERE applied=0 ORDER BY revision LIMIT ?', [
      limit,
    ]),
  )
  return rows.map(({ change_json }) => JSON.parse(change_json) as SyncChange)
}

/** Whether the change may follow a version that was based on `baseRevision`. */
export async function incomingAncestor(tx: Scope, row: InboxRow, baseRevision: number): Promise<boolean> {
  const { parentRevision } = JSON.parse(row.change_json) as SyncChange
  if (parentRevision === baseRevision || (row.initial_head === 1 && baseRevision === 0)) return true
  if (baseRevision >= row.revision) return false
  // What lies between may have been skipped by a checkpoint.
  return (await tx.query('SELECT 1 FROM sf_checkpoint_heads WHERE revision=?', [row.revision])).length > 0
}

export const hasIncomingAncestor = (
  journal: JournalContext,
  token: RunToken,
  revision: number,
  baseRevision: number,
): Promise<boolean> =>
  inRun(journal, token, async (tx) => {
    const [row] = await tx.query<InboxRow>('SELECT * FROM sf_inbox WHERE revision=? AND applied=0', [revision])
    return row !== undefined && incomingAncestor(tx, row, baseRevision)
  })
