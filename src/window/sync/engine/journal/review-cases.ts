import type { Scope } from '#shared/database/index.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { isIntegerIn, type SyncChange } from '../protocol/index.ts'
import type { ReviewReason } from './apply-intents.ts'
import { inRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { hasPendingOperation } from './local-changes.ts'
import { skipOutdated } from './outdated-changes.ts'
import { REPLAYED } from './received-versions.ts'
import { headOf, INTENT_CAPTURES, type MetadataCapture, metadataCapture, PLAN_CAPTURES } from './review-captures.ts'
import type { ApplyIntentRow, ApplyObservationRow, ItemRow, ResolutionRow, VersionRow } from './rows.ts'

/** A received change that waits for the user. */
export interface ReviewCase {
  id: string
  itemId: string
  reason: ReviewReason | null
  path: string | null
}

/** An earlier choice, without the contents of its versions. */
export interface ResolutionMetadata {
  state: ResolutionRow['state']
  plan: {
    decision: { id: string }
    itemId: string
    primary: MetadataCapture
    copy: { itemId: string; capture: MetadataCapture } | null
    changes: { path: string; afterItemId: string; before: MetadataCapture | null; after: MetadataCapture | null }[]
  }
}

/** All versions that belong to a conflict, without their contents. */
export interface ReviewMetadata {
  /** Changes with everything that the user's decision depends on. */
  journalToken: string
  item: { current: MetadataCapture; base: MetadataCapture | null } | null
  remotes: { change: SyncChange; capture: MetadataCapture | null }[]
  intent: {
    itemId: string
    reason: ReviewReason | null
    sourcePath: string | null
    targetPath: string | null
    before: MetadataCapture | null
    targetBefore: MetadataCapture | null
    merged: MetadataCapture | null
    incoming: MetadataCapture
  }
  observations: { location: ApplyObservationRow['location']; capture: MetadataCapture }[]
  previousResolutions: ResolutionMetadata[]
}

/** Cases in the order of their ids, from the one after `after`. */
export async function reviews(journal: JournalContext, run: RunToken, after = '', limit = 50): Promise<ReviewCase[]> {
  assertJournal((after === '' || isUuidV4(after)) && isIntegerIn(limit, 1, 100), 'invalid-review-page')
  return inRun(journal, run, (tx) =>
    tx.query<ReviewCase>(
      `SELECT id, item_id AS itemId, reason, coalesce(source_path,target_path) AS path
      FROM sf_apply_intents WHERE state='review' AND id>? ORDER BY id LIMIT ?`,
      [after, limit],
    ),
  )
}

type CaseIntent = Pick<ApplyIntentRow, 'id' | 'item_id' | 'revision' | 'reason' | 'source_path' | 'target_path'>

export interface CaseRows {
  intent: CaseIntent
  pending: boolean
  /** What was received of the item and not applied, the oldest first. */
  received: { revision: number; change: string; staged: string | null; isReplay: 0 | 1 }[]
  token: string
}

const MOST_DESCRIPTORS = 256
const MOST_BYTES = 256 * 1024

const sizeOf = (...texts: string[]) => texts.map((text) => `coalesce(octet_length(${text}),0)`).join('+')

/** Fails when a case has gathered more versions than can be shown. */
export async function assertReviewInventory(tx: Scope, { id, item_id }: CaseIntent): Promise<void> {
  const [total] = await tx.query<{ entries: number; bytes: number }>(
    `SELECT sum(entries) AS entries, sum(bytes) AS bytes FROM (
      SELECT * FROM (SELECT 1 AS entries, ${sizeOf('c.change_json', headOf('r.capture_json'))} AS bytes
        FROM sf_inbox c LEFT JOIN sf_incoming r USING (revision)
        WHERE c.item_id=? AND c.applied=0 LIMIT ${MOST_DESCRIPTORS + 1})
      UNION ALL SELECT 1, ${sizeOf(headOf('capture_json'))} FROM sf_apply_observations WHERE intent_id=?
      UNION ALL SELECT 3, ${sizeOf('source_path', 'target_path', ...INTENT_CAPTURES.map(headOf))}
        FROM sf_apply_intents WHERE id=?
      UNION ALL SELECT 1, ${sizeOf('v.metadata_ciphertext', 'v.path_claim_json')}
        FROM sf_items i JOIN sf_versions v ON v.item_id=i.item_id AND v.generation IN (i.generation,i.base_generation)
        WHERE i.item_id=?
      UNION ALL SELECT 1, ${sizeOf(headOf('r.capture_json'))}
        FROM sf_items i JOIN sf_incoming r ON r.revision=i.base_remote_revision WHERE i.item_id=?
      UNION ALL SELECT 1, ${sizeOf(headOf('json_extract(plan_json,p.value)'))}
        FROM sf_resolutions, json_each(?) p WHERE case_id=? AND json_extract(plan_json,p.value) IS NOT NULL)`,
    [item_id, id, id, item_id, item_id, JSON.stringify(PLAN_CAPTURES), id],
  )
  const { entries, bytes } = total!
  const isShowable = entries <= MOST_DESCRIPTORS && bytes + entries * 512 <= MOST_BYTES
  assertJournal(isShowable, 'review-history-limit')
}

/** What a case consists of by now, and the token that names this state. */
export async function readCase(journal: JournalContext, tx: Scope, caseId: string): Promise<CaseRows> {
  const [intent] = await tx.query<CaseIntent>(
    `SELECT id, item_id, revision, reason, source_path, target_path FROM sf_apply_intents
    WHERE id=? AND state='review'`,
    [caseId],
  )
  assertJournal(intent, 'review-not-active')
  const [item] = await tx.query<{ generation: number; base_revision: number; pending: 0 | 1 }>(
    `SELECT i.generation, i.base_revision, ${hasPendingOperation('i.item_id')} AS pending
    FROM sf_items i WHERE i.item_id=?`,
    [intent.item_id],
  )
  const received = await tx.query<CaseRows['received'][number]>(
    `SELECT c.revision, c.change_json AS change, r.fingerprint AS staged, ${REPLAYED} IS NOT NULL AS isReplay
    FROM sf_inbox c LEFT JOIN sf_incoming r USING (revision) WHERE c.item_id=? AND c.applied=0 ORDER BY c.revision`,
    [intent.item_id],
  )
  assertJournal(received[0]?.revision === intent.revision, 'review-ancestry-changed')
  const observations = await tx.query<Pick<ApplyObservationRow, 'location' | 'fingerprint'>>(
    'SELECT location, fingerprint FROM sf_apply_observations WHERE intent_id=? ORDER BY location, fingerprint',
    [caseId],
  )
  // A resolution that is being carried out must not invalidate itself.
  const resolutions = await tx.query<Pick<ResolutionRow, 'id' | 'state'>>(
    "SELECT id, state FROM sf_resolutions WHERE case_id=? AND state<>'prepared' ORDER BY id",
    [caseId],
  )
  const { generation = 0, base_revision = 0, pending = 0 } = item ?? {}
  const state = [journal.binding, caseId, intent.reason, generation, base_revision, pending, received]
  return {
    intent,
    pending: pending === 1,
    received,
    token: sha256Hex(JSON.stringify([...state, observations, resolutions])),
  }
}

/** A transaction that reads a case, unless that has grown too large. */
function inCase<Result>(
  journal: JournalContext,
  run: RunToken,
  caseId: string,
  work: (tx: Scope, rows: CaseRows) => Promise<Result> | Result,
): Promise<Result> {
  return inRun(journal, run, async (tx) => {
    assertJournal(isUuidV4(caseId), 'invalid-review-id')
    const rows = await readCase(journal, tx, caseId)
    await assertReviewInventory(tx, rows.intent)
    return work(tx, rows)
  })
}

export const reviewToken = (journal: JournalContext, run: RunToken, caseId: string): Promise<string> =>
  inCase(journal, run, caseId, (_tx, { token }) => token)

/** The case's received changes whose content is still to be downloaded. */
export const reviewUnstaged = (journal: JournalContext, run: RunToken, caseId: string): Promise<SyncChange[]> =>
  inRun(journal, run, async (tx) => {
    assertJournal(isUuidV4(caseId), 'invalid-review-id')
    const { intent } = await readCase(journal, tx, caseId)
    // A case may have grown too large before changes were skipped when they arrive.
    await skipOutdated(tx, [intent.item_id])
    const { received } = await readCase(journal, tx, caseId)
    await assertReviewInventory(tx, intent)
    return received.filter(({ staged }) => staged === null).map(({ change }) => JSON.parse(change) as SyncChange)
  })

export const reviewMetadata = (journal: JournalContext, run: RunToken, caseId: string): Promise<ReviewMetadata> =>
  inCase(journal, run, caseId, async (tx, { intent, received, token }) => {
    const { item_id: itemId, reason, source_path: sourcePath, target_path: targetPath } = intent
    const staged = await incomingMetadata(
      tx,
      received.map(({ revision }) => revision),
    )
    const incoming = staged.get(intent.revision)
    assertJournal(incoming, 'incoming-not-staged')
    const [heads] = await tx.query<Pick<ApplyIntentRow, (typeof INTENT_CAPTURES)[number]>>(
      `SELECT ${INTENT_CAPTURES.map((field) => `${headOf(field)} AS ${field}`).join(', ')}
      FROM sf_apply_intents WHERE id=?`,
      [caseId],
    )
    const capture = (field: (typeof INTENT_CAPTURES)[number]) =>
      heads![field] === null ? null : metadataCapture(heads![field], { table: 'intent', id: caseId, field })
    const observations = await tx.query<ApplyObservationRow>(
      `SELECT location, fingerprint, ${headOf('capture_json')} AS capture_json FROM sf_apply_observations
      WHERE intent_id=? ORDER BY location, fingerprint`,
      [caseId],
    )
    return {
      journalToken: token,
      item: await itemMetadata(tx, itemId),
      remotes: received.map(({ change }, index) => {
        // An old version that comes again takes the place of none.
        const { revision } = received.slice(0, index + 1).findLast(({ isReplay }) => !isReplay) ?? received[index]!
        return { change: JSON.parse(change) as SyncChange, capture: staged.get(revision) ?? null }
      }),
      intent: {
        itemId,
        reason: reason as ReviewReason | null,
        sourcePath,
        targetPath,
        before: capture('before_json'),
        targetBefore: capture('target_before_json'),
        merged: capture('merged_json'),
        incoming,
      },
      observations: observations.map(({ location, fingerprint, capture_json }) => ({
        location,
        capture: metadataCapture(capture_json, { table: 'observation', id: caseId, location, fingerprint }),
      })),
      previousResolutions: await readResolutions(tx, caseId),
    }
  })

async function incomingMetadata(tx: Scope, revisions: number[]): Promise<Map<number, MetadataCapture>> {
  const rows = await tx.query<{ revision: number; head: string }>(
    `SELECT revision, ${headOf('capture_json')} AS head FROM sf_incoming
    WHERE revision IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(revisions)],
  )
  return new Map(rows.map(({ revision, head }) => [revision, metadataCapture(head, { table: 'incoming', revision })]))
}

async function itemMetadata(tx: Scope, itemId: string): Promise<ReviewMetadata['item']> {
  const [item] = await tx.query<ItemRow>('SELECT * FROM sf_items WHERE item_id=?', [itemId])
  if (!item) return null
  const versions = await tx.query<Omit<VersionRow, 'ciphertext_base64'>>(
    `SELECT generation, kind, fingerprint, metadata_ciphertext, path_claim_json FROM sf_versions
    WHERE item_id=? AND generation IN (?,?)`,
    [itemId, item.generation, item.base_generation],
  )
  const own = (generation: number): MetadataCapture => {
    const row = versions.find((version) => version.generation === generation)
    assertJournal(row, 'missing-captured-version')
    const { kind, fingerprint, metadata_ciphertext: metadata, path_claim_json } = row
    const head = { kind, fingerprint, metadata, pathClaim: JSON.parse(path_claim_json) as unknown }
    return metadataCapture(JSON.stringify(head), { table: 'version', itemId, generation })
  }
  const current = own(item.generation)
  if (item.base_generation !== null) return { current, base: own(item.base_generation) }
  const revision = item.base_remote_revision
  if (revision === null) return { current, base: null }
  const base = (await incomingMetadata(tx, [revision])).get(revision)
  assertJournal(base, 'missing-incoming-snapshot')
  return { current, base }
}

async function readResolutions(tx: Scope, caseId: string): Promise<ResolutionMetadata[]> {
  const plans = await tx.query<{
    id: string
    state: ResolutionRow['state']
    itemId: string
    copy: string
    changes: string
  }>(
    `SELECT id, state, plan_json->>'$.itemId' AS itemId, plan_json->>'$.copy.itemId' AS copy,
      (SELECT json_group_array(json_array(c.value->>'path',c.value->>'afterItemId'))
        FROM json_each(plan_json,'$.changes') c) AS changes
    FROM sf_resolutions WHERE case_id=? ORDER BY id`,
    [caseId],
  )
  const heads = await tx.query<{ id: string; path: string; head: string | null }>(
    `SELECT r.id, p.value AS path, ${headOf('json_extract(plan_json,p.value)')} AS head
    FROM sf_resolutions r, json_each(?) p WHERE case_id=?`,
    [JSON.stringify(PLAN_CAPTURES), caseId],
  )
  return plans.map(({ id, state, itemId, copy, changes }) => {
    const capture = (path: string) => {
      const head = heads.find((row) => row.id === id && row.path === path)?.head ?? null
      return head === null ? null : metadataCapture(head, { table: 'resolution', id, path })
    }
    const kept = capture('$.copy.capture')
    return {
      state,
      plan: {
        decision: { id },
        itemId,
        primary: capture('$.primary')!,
        copy: kept && { itemId: copy, capture: kept },
        changes: (JSON.parse(changes) as [string, string][]).map(([path, afterItemId], index) => ({
          path,
          afterItemId,
          before: capture(`$.changes[${index}].before`),
          after: capture(`$.changes[${index}].after`),
        })),
      },
    }
  })
}

/** The choices made for a case, also once it has ended. */
export const resolutionsMetadataForCase = (
  journal: JournalContext,
  run: RunToken,
  caseId: string,
): Promise<ResolutionMetadata[]> =>
  inRun(journal, run, (tx) => {
    assertJournal(isUuidV4(caseId), 'invalid-review-id')
    return readResolutions(tx, caseId)
  })
