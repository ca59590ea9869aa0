import type { Scope } from '#shared/database/index.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { MOST_SYNC_ITEMS } from '#shared/sync/sync-size.ts'
import { isIntegerIn, isSha256Hex } from '../protocol/index.ts'
import type { StagedEntry, StageHandle } from './capture-staging.ts'
import { captureStagedIn } from './captures.ts'
import { control, fence, inRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import type { ApplyIntentRow, ResolutionRow } from './rows.ts'

/** What a scan of the folder needs to know of the journal. */
export interface ObservationPage {
  /** Names this state of the journal and this run. Captures of the scan are taken only while it stands. */
  token: string
  /** The same without the run, so that the next one can go on with what was staged. */
  stagingToken: string
  items: ObservedItem[]
  /** Paths that open applies and resolutions work on. */
  reservedPaths: string[]
  /** Files that were received and wait to be applied. */
  incoming: { itemId: string; metadataCiphertext: string }[]
}

export interface ObservedItem {
  itemId: string
  generation: number
  kind: 'put' | 'delete'
  fingerprint: string
  metadataCiphertext: string | null
  /** The metadata of the last version with a content. */
  lastMetadataCiphertext: string | null
  /** A received change is being applied to it. */
  blocked: boolean
  /**
   * Whether the item has a conflict that nobody is settling. Until it is settled, only a new path of its file is
   * captured, and that it was protected.
   */
  isInConflict: boolean
}

export interface ObservationCommit {
  stage: StageHandle | null
  entries: StagedEntry[]
}

export interface LocalMove {
  id: string
  digest: string
}

/**
 * All that an observation depends on. Versions, received changes and the contents of intents and resolutions never
 * change, so their names stand for them. Items only become more, get further versions or are superseded, so their sums
 * are enough.
 */
async function readState(journal: JournalContext, tx: Scope, token: RunToken, limit: number) {
  assertJournal(isIntegerIn(limit, 1, MOST_SYNC_ITEMS), 'invalid-observation-limit')
  await fence(journal, tx, token)
  const { has_checked, received_cursor, observed_head } = await control(tx)
  assertJournal(has_checked === 1 && received_cursor >= observed_head, 'remote-discovery-incomplete')
  const list = async <Row>(sql: string) => {
    const rows = await tx.query<Row>(`${sql} LIMIT ?`, [limit + 1])
    assertJournal(rows.length <= limit, 'observation-item-limit')
    return rows
  }
  const [items] = await tx.query<{ known: number; superseded: number; generations: number }>(
    `SELECT count(*) AS known, count(superseded_by) AS superseded, sum(generation) AS generations
    FROM sf_items WHERE item_type='file'`,
  )
  const files = items!.known - items!.superseded
  assertJournal(files <= limit, 'observation-item-limit')
  const state = {
    received_cursor,
    items,
    intents: await list<Pick<ApplyIntentRow, 'id' | 'item_id' | 'source_path' | 'target_path' | 'state'>>(
      `SELECT id, item_id, source_path, target_path, state FROM sf_apply_intents
      WHERE state IN ('prepared','review') ORDER BY id`,
    ),
    resolutions: await list<Pick<ResolutionRow, 'id' | 'case_id' | 'state'>>(
      `SELECT r.id, r.case_id, r.state FROM sf_resolutions r JOIN sf_apply_intents a ON a.id=r.case_id
      WHERE r.state IN ('prepared','review') AND a.state IN ('prepared','review') ORDER BY r.id`,
    ),
    received: await list('SELECT revision FROM sf_inbox WHERE applied=0 ORDER BY revision'),
  }
  const text = JSON.stringify(state)
  return {
    ...state,
    files,
    token: sha256Hex(JSON.stringify([token.bindingId, token.generation]) + text),
    stagingToken: sha256Hex(text),
  }
}

type State = Awaited<ReturnType<typeof readState>>

/** Items that wait for the user, without those whose files a choice is about to change. */
function conflictsIn({ intents, resolutions }: State): Set<string> {
  const settling = new Set(resolutions.filter(({ state }) => state === 'prepared').map((row) => row.case_id))
  return new Set(intents.filter(({ id, state }) => state === 'review' && !settling.has(id)).map((row) => row.item_id))
}

async function observationIn(
  journal: JournalContext,
  tx: Scope,
  run: RunToken,
  limit: number,
): Promise<ObservationPage> {
  const state = await readState(journal, tx, run, limit)
  const { token, stagingToken, intents, resolutions } = state
  const conflicts = conflictsIn(state)
  const blocked = new Set(intents.map(({ item_id }) => item_id))
  const items = await tx.query<Omit<ObservedItem, 'blocked' | 'isInConflict'>>(
    `SELECT i.item_id AS itemId, i.generation, v.kind, v.fingerprint, v.metadata_ciphertext AS metadataCiphertext,
      coalesce(v.metadata_ciphertext, (SELECT p.metadata_ciphertext FROM sf_versions p
        WHERE p.item_id=i.item_id AND p.kind='put' ORDER BY p.generation DESC LIMIT 1), i.last_remote_metadata)
        AS lastMetadataCiphertext
    FROM sf_items i JOIN sf_versions v USING (item_id, generation)
    WHERE i.item_type='file' AND i.superseded_by IS NULL ORDER BY i.item_id`,
  )
  const resolutionIds = JSON.stringify(resolutions.map(({ id }) => id))
  const planned = await tx.query<{ path: string }>(
    `SELECT change.value->>'path' AS path FROM sf_resolutions r, json_each(r.plan_json,'$.changes') change
      WHERE r.id IN (SELECT value FROM json_each(?))
    UNION SELECT guard.value->>'logicalPath' FROM sf_resolutions r, json_each(r.plan_json,'$.guards') guard
      WHERE r.id IN (SELECT value FROM json_each(?))`,
    [resolutionIds, resolutionIds],
  )
  const incoming = await tx.query<ObservationPage['incoming'][number]>(
    `SELECT item_id AS itemId, change_json->>'$.metadataCiphertext' AS metadataCiphertext FROM sf_inbox
    WHERE applied=0 AND change_json->>'$.kind'='put' AND change_json->>'$.itemType'='file' ORDER BY revision`,
  )
  const paths = [...intents.flatMap((row) => [row.source_path, row.target_path]), ...planned.map(({ path }) => path)]
  return {
    token,
    stagingToken,
    items: items.map((item) => ({
      ...item,
      blocked: blocked.has(item.itemId),
      isInConflict: conflicts.has(item.itemId),
    })),
    reservedPaths: [...new Set(paths.filter((path) => path !== null))].toSorted(),
    incoming,
  }
}

export const observation = (journal: JournalContext, run: RunToken, limit: number): Promise<ObservationPage> =>
  journal.db.transaction((tx) => observationIn(journal, tx, run, limit))

const areUnique = (values: readonly string[]) => new Set(values).size === values.length

/** Takes what a scan has captured, unless the journal has changed since the scan began. */
export async function captureObservation(
  journal: JournalContext,
  run: RunToken,
  token: string,
  { stage, entries }: ObservationCommit,
  limit: number,
  localMoves: readonly LocalMove[] = [],
): Promise<void> {
  const itemIds = entries.map(({ itemId }) => itemId)
  const isStaged = stage ? stage.slot === 'observation' : entries.length === 0
  assertJournal(isSha256Hex(token) && isStaged && entries.length <= limit, 'invalid-observation')
  assertJournal(itemIds.every(isUuidV4) && areUnique(itemIds), 'invalid-observation')
  const areMoves = localMoves.every(({ id, digest }) => isUuidV4(id) && isSha256Hex(digest))
  const hasUniqueMoves = localMoves.length <= MOST_SYNC_ITEMS && areUnique(localMoves.map(({ id }) => id))
  assertJournal(areMoves && hasUniqueMoves, 'invalid-local-moves')

  await journal.db.transaction(async (tx) => {
    const state = await readState(journal, tx, run, limit)
    assertJournal(state.token === token, 'observation-changed')
    const known = await tx.query('SELECT 1 FROM sf_items WHERE item_id IN (SELECT value FROM json_each(?))', [
      JSON.stringify(itemIds),
    ])
    assertJournal(state.files + itemIds.length - known.length <= limit, 'observation-item-limit')
    const blocked = new Set(state.intents.map(({ item_id }) => item_id))
    const conflicts = conflictsIn(state)
    const isFree = ({ itemId }: StagedEntry) => !blocked.has(itemId) || conflicts.has(itemId)
    assertJournal(entries.every(isFree), 'observation-recovery-active')

    if (stage) {
      await captureStagedIn(tx, stage, entries)
      await journal.staging.finish(stage, tx)
    } else {
      await tx.run("DELETE FROM sf_capture_stages WHERE slot='observation'")
    }
    if (localMoves.length === 0) return
    const { changes } = await tx.run(
      `INSERT INTO sf_local_moves (id, digest) SELECT value->>'id', value->>'digest' FROM json_each(?) WHERE 1
      ON CONFLICT DO NOTHING`,
      [JSON.stringify(localMoves)],
    )
    assertJournal(changes === localMoves.length, 'local-move-already-captured')
  })
}

export async function localMoveReceipt(journal: JournalContext, run: RunToken, id: string): Promise<string | null> {
  assertJournal(isUuidV4(id), 'invalid-local-move')
  const [row] = await inRun(journal, run, (tx) =>
    tx.query<{ digest: string }>('SELECT digest FROM sf_local_moves WHERE id=?', [id]),
  )
  return row?.digest ?? null
}
