import type { Scope } from '#shared/database/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { type CheckpointItem, parseChangesPage, SYNC_PROTOCOL_ID, type SyncChange } from '../protocol/index.ts'
import { isSameJson, type SetupPlan } from '../setup/index.ts'
import { assertStage, type StageHandle } from './capture-staging.ts'
import { VERSION_COLUMNS } from './captures.ts'
import { checkpointChanges, parseCheckpoint } from './checkpoints.ts'
import { advanceApplied, control, nextRunGeneration } from './control.ts'
import type { JournalContext } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { insertChanges } from './receiving.ts'
import { currentSetupPlan, parsePlan, setupRow } from './setup.ts'
import { serialize } from './stored-capture.ts'

/** Each item's last change, and the metadata of its last content. */
interface RemoteState {
  heads: Map<string, SyncChange>
  metadata: Map<string, string>
}

function remoteState(changes: Iterable<SyncChange>): RemoteState {
  const state: RemoteState = { heads: new Map(), metadata: new Map() }
  for (const change of changes) {
    state.heads.set(change.itemId, change)
    if (change.kind === 'put') state.metadata.set(change.itemId, change.metadataCiphertext)
  }
  return state
}

const PAGE = 100

/** Checks that the changes are the complete history of the cloud vault. */
function checkHistory({ binding, limits }: JournalContext, headRevision: number, changes: readonly SyncChange[]): void {
  assertJournal(changes.length === headRevision, 'setup-remote-changed')
  const { scope } = binding
  const latest = new Map<string, SyncChange>()
  for (let afterCursor = 0; afterCursor < headRevision; afterCursor += PAGE) {
    const throughCursor = Math.min(afterCursor + PAGE, headRevision)
    const page = {
      protocol: SYNC_PROTOCOL_ID,
      scope,
      afterCursor,
      throughCursor,
      headRevision,
      minCursor: 0,
      hasMore: throughCursor < headRevision,
      changes: changes.slice(afterCursor, throughCursor),
    }
    for (const change of parseChangesPage(page, { scope, afterCursor, limit: PAGE }, limits).changes) {
      const parent = latest.get(change.itemId)
      const follows = change.parentRevision === (parent?.revision ?? 0)
      assertJournal(follows && (!parent || parent.itemType === change.itemType), 'broken-item-ancestry')
      latest.set(change.itemId, change)
    }
  }
}

/** The cloud vault must be as the user saw it. */
function checkPreview({ preview }: SetupPlan, heads: ReadonlyMap<string, SyncChange>): void {
  const { items, states = [] } = preview.remote
  const shown = [
    ...items.map((item) => ({ ...item, itemType: 'file' })),
    ...states.map((state) => ({ ...state, itemType: 'state' })),
  ]
  const isSame = shown.every(({ itemId, itemType, revision, kind }) => {
    const head = heads.get(itemId)
    return head?.revision === revision && head.kind === kind && head.itemType === itemType
  })
  assertJournal(isSame && shown.length === heads.size, 'setup-remote-changed')
}

/**
 * Takes the staged contents of the heads as received snapshots. Files that are the same on both sides are settled at once,
 * also those that the user has changed since they were compared. CROSS JOIN keeps to the order of the page.
 */
async function takeStaged(tx: Scope, stage: StageHandle, heads: readonly SyncChange[], plan: SetupPlan): Promise<void> {
  const identical = plan.preview.entries.filter(({ classification }) => classification === 'identical')
  const identicalIds = JSON.stringify(identical.map(({ remote }) => remote!.itemId))
  const rows = `json_each(?) e CROSS JOIN sf_inbox head ON head.revision=e.value->>'revision'
    CROSS JOIN sf_staged_captures c ON c.stage_id=? AND c.capture_key=CAST(head.revision AS TEXT)
      AND c.source_key=e.value->>'source' AND c.item_id=head.item_id`
  const isSame = ['kind:kind', 'hash:ciphertextSha256', 'bytes:ciphertextBytes', 'metadata:metadataCiphertext']
    .map((pair) => pair.split(':'))
    .map(([stored, announced]) => `c.capture_json->>'$.${stored}'=head.change_json->>'$.${announced}'`)
    .join(' AND ')
  for (let start = 0; start < heads.length; start += PAGE) {
    const page = heads.slice(start, start + PAGE)
    const list = page.map((change) => ({ revision: change.revision, source: sha256Hex(JSON.stringify(change)) }))
    const params = [JSON.stringify(list), stage.id]
    const [found] = await tx.query<{ staged: number; same: number }>(
      `SELECT count(*) AS staged,
        count(*) FILTER (WHERE ${isSame} AND c.capture_json->'$.pathClaim'=head.change_json->'$.pathClaim') AS same
      FROM ${rows}`,
      params,
    )
    assertStage(found!.staged === page.length)
    assertJournal(found!.same === page.length, 'incoming-mismatch')
    await tx.run(
      `INSERT INTO sf_incoming (revision, item_id, kind, fingerprint, capture_json)
      SELECT head.revision, head.item_id, 'put', c.capture_json->>'$.fingerprint', c.capture_json FROM ${rows}`,
      params,
    )
    const same = await tx.query<{ itemId: string; revision: number }>(
      `SELECT i.item_id AS itemId, r.revision FROM json_each(?) e CROSS JOIN sf_incoming r ON r.revision=e.value->>'revision'
      CROSS JOIN sf_items i ON i.item_id=r.item_id
      CROSS JOIN sf_versions v ON v.item_id=i.item_id AND v.generation=i.generation
      WHERE v.kind='put' AND (v.fingerprint=r.fingerprint OR i.item_id IN (SELECT value FROM json_each(?)))`,
      [params[0]!, identicalIds],
    )
    if (same.length === 0) continue
    const settled = [JSON.stringify(same)]
    await tx.run(
      `UPDATE sf_items SET base_revision=e.value->>'revision', base_remote_revision=e.value->>'revision'
      FROM json_each(?) e WHERE sf_items.item_id=e.value->>'itemId'`,
      settled,
    )
    await tx.run(
      "UPDATE sf_inbox SET applied=1 WHERE revision IN (SELECT value->>'revision' FROM json_each(?))",
      settled,
    )
  }
}

/** Deletions have no content to fetch. Those of items that this device does not have are settled at once. */
async function takeDeletions(
  journal: JournalContext,
  tx: Scope,
  heads: readonly SyncChange[],
  metadata: ReadonlyMap<string, string>,
): Promise<void> {
  const list = heads.map(({ itemId, itemType, revision }) => ({
    itemId,
    itemType,
    revision,
    metadata: metadata.get(itemId) ?? null,
  }))
  await tx.run(
    `INSERT INTO sf_incoming (revision, item_id, kind, fingerprint, capture_json)
    SELECT value->>'revision', value->>'itemId', 'delete', 'delete', ? FROM json_each(?)`,
    [serialize(journal, { kind: 'delete' }), JSON.stringify(list)],
  )
  const known = await tx.query<{ item_id: string }>(
    "SELECT item_id FROM sf_items WHERE item_id IN (SELECT value->>'itemId' FROM json_each(?))",
    [JSON.stringify(list)],
  )
  const knownIds = new Set(known.map(({ item_id }) => item_id))
  const unknown = JSON.stringify(list.filter(({ itemId }) => !knownIds.has(itemId)))
  await tx.run(
    `INSERT INTO sf_items (item_id, item_type, generation, base_revision, base_remote_revision, last_remote_metadata)
    SELECT value->>'itemId', value->>'itemType', 1, value->>'revision', value->>'revision', value->>'metadata'
    FROM json_each(?)`,
    [unknown],
  )
  await tx.run(
    `INSERT INTO sf_versions (${VERSION_COLUMNS})
    SELECT value->>'itemId', 1, 'delete', 'delete', NULL, NULL, NULL, NULL, 'null' FROM json_each(?)`,
    [unknown],
  )
  await tx.run("UPDATE sf_inbox SET applied=1 WHERE revision IN (SELECT value->>'revision' FROM json_each(?))", [
    unknown,
  ])
}

/** Takes in the cloud vault's state and lets the binding run. */
export async function activateSetup(
  journal: JournalContext,
  digest: string,
  changes: readonly SyncChange[],
  stage: StageHandle,
  checkpoint?: readonly CheckpointItem[],
): Promise<void> {
  assertJournal(stage.slot === 'setup-remote', 'incoming-not-staged')
  await journal.db.transaction(async (tx) => {
    const stored = await setupRow(tx)
    const row = await control(tx)
    assertJournal(stored && row.setup_digest === digest, 'setup-not-approved')
    if (row.setup_state === 'active') return
    assertJournal(row.setup_state === 'prepared' && row.mode === 'paused', 'setup-not-prepared')
    const plan = await currentSetupPlan(journal, tx, parsePlan(journal, stored.plan_json), digest)
    const isCreated = plan.preview.target.kind === 'existing' || stored.remote_receipt_json !== null
    assertJournal(isCreated, 'setup-remote-not-created')

    const { headRevision } = plan.preview.remote
    if (checkpoint) {
      const items = parseCheckpoint(journal, headRevision, checkpoint, 'setup-remote-changed')
      const expected = checkpointChanges(items).toSorted((one, other) => one.revision - other.revision)
      assertJournal(isSameJson(expected, changes), 'setup-remote-changed')
    } else {
      checkHistory(journal, headRevision, changes)
    }
    const { heads, metadata } = remoteState(changes)
    checkPreview(plan, heads)

    const isHead = (change: SyncChange) => heads.get(change.itemId) === change
    await insertChanges(
      tx,
      changes.map((change) => ({ change, isApplied: !isHead(change), isInitialHead: isHead(change) })),
    )
    await journal.staging.assert(stage, tx)
    await takeStaged(
      tx,
      stage,
      changes.filter((change) => isHead(change) && change.kind === 'put'),
      plan,
    )
    await takeDeletions(
      journal,
      tx,
      changes.filter((change) => isHead(change) && change.kind === 'delete'),
      metadata,
    )
    await journal.staging.finish(stage, tx)
    await tx.run(
      `UPDATE sf_control SET mode='active', setup_state='active', has_checked=1, run_generation=?, received_cursor=?,
        observed_head=?`,
      [nextRunGeneration(row), headRevision, headRevision],
    )
    await advanceApplied(tx)
  })
}
