import type { PutChange } from '../protocol/index.ts'
import { capturedColumns, VERSION_COLUMNS } from './captures.ts'
import { ADVANCE_APPLIED, inRun, queryInRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { hasOpenApply, isInReview, isPostponed } from './local-changes.ts'

/** A received file that is new to this device. */
export interface NewFile {
  change: PutChange
  /** Whether the file's content is downloaded. */
  isStaged: boolean
}

/** The place of a received file. `path` has the spelling that `localSpelling` returned. */
export interface NewFilePlace {
  /** The id of the intent. */
  id: string
  revision: number
  path: string
}

/** True if this device has never known the item, nor another item at its path. */
const IS_NEW = `c.applied=0 AND c.change_json->>'$.kind'='put' AND c.change_json->>'$.itemType'='file'
  AND (c.initial_head=1 OR c.change_json->>'$.parentRevision'=0)
  AND NOT EXISTS(SELECT 1 FROM sf_items i WHERE i.item_id=c.item_id)
  AND NOT EXISTS(SELECT 1 FROM sf_versions v INDEXED BY sf_versions_path_history
    WHERE v.kind='put' AND json_extract(v.path_claim_json,'$.leaf')=c.change_json->>'$.pathClaim.leaf')`

/**
 * A committed intent would have made the item known, so only the others are looked for. SQLite finds the few superseded
 * ones by their index only if the statement also has the words of its definition.
 */
const HAS_NO_INTENT = `NOT ${hasOpenApply('c.item_id')} AND NOT EXISTS(SELECT 1 FROM sf_apply_intents a
  WHERE a.state='superseded' AND a.state IN ('committed','superseded') AND a.item_id=c.item_id)`

/**
 * Returns the next files to apply, if all of them are new. Their order doesn't matter as long as they come before any
 * other change.
 */
export async function newFiles(journal: JournalContext, run: RunToken, limit: number): Promise<NewFile[]> {
  const rows = await queryInRun<{ change_json: string; is_new: 0 | 1; is_staged: 0 | 1 }>(
    journal,
    run,
    `SELECT c.change_json, ${IS_NEW} AND ${HAS_NO_INTENT} AS is_new,
      EXISTS(SELECT 1 FROM sf_incoming r WHERE r.revision=c.revision) AS is_staged
    FROM sf_inbox c WHERE c.applied=0 AND c.change_json->>'$.itemType'='file' AND NOT ${isPostponed('c.item_id')}
      AND NOT ${isInReview('c.item_id')}
    ORDER BY c.revision LIMIT ?`,
    [JSON.stringify(journal.postponed), limit],
  )
  const files: NewFile[] = []
  for (const { change_json, is_new, is_staged } of rows) {
    const change = JSON.parse(change_json) as PutChange
    if (!is_new || files.some((file) => file.change.itemId === change.itemId)) break
    files.push({ change, isStaged: is_staged === 1 })
  }
  return files
}

/** Stores the intents before any file is written. Returns the intents of those files that are still new. */
export const prepareNewFiles = <Place extends NewFilePlace>(
  journal: JournalContext,
  run: RunToken,
  places: readonly Place[],
): Promise<Place[]> =>
  inRun(journal, run, async (tx) => {
    const rows = await tx.query<{ revision: number; item_id: string }>(
      `SELECT c.revision, c.item_id FROM sf_inbox c JOIN sf_incoming r USING (revision)
      WHERE c.revision IN (SELECT value FROM json_each(?)) AND ${IS_NEW} AND ${HAS_NO_INTENT}`,
      [JSON.stringify(places.map(({ revision }) => revision))],
    )
    const items = new Map(rows.map(({ revision, item_id }) => [revision, item_id]))
    const prepared = places.filter(({ revision }) => items.has(revision))
    tx.finish(
      prepared.map(({ id, revision, path }) => ({
        sql: `INSERT INTO sf_apply_intents
          (id, revision, item_id, expected_generation, expected_base_revision, target_path, state)
        VALUES (?,?,?,0,0,?,'prepared')`,
        params: [id, revision, items.get(revision)!, path],
      })),
    )
    return prepared
  })

/**
 * Ends the intents of files that are in place, and returns these files. Files that are no longer new keep their
 * intents.
 */
export const commitNewFiles = (
  journal: JournalContext,
  run: RunToken,
  places: readonly NewFilePlace[],
): Promise<NewFilePlace[]> =>
  inRun(journal, run, async (tx) => {
    const rows = await tx.query<{ id: string }>(
      `SELECT a.id FROM json_each(?) e JOIN sf_apply_intents a ON a.id=e.value AND a.state='prepared'
      JOIN sf_inbox c ON c.revision=a.revision WHERE ${IS_NEW}`,
      [JSON.stringify(places.map(({ id }) => id))],
    )
    if (rows.length === 0) return []
    const list = [JSON.stringify(rows.map(({ id }) => id))]
    const intents = 'json_each(?) e JOIN sf_apply_intents a ON a.id=e.value'
    tx.finish([
      {
        sql: `INSERT INTO sf_items (item_id, item_type, generation, base_revision, base_remote_revision)
        SELECT a.item_id, 'file', 1, a.revision, a.revision FROM ${intents}`,
        params: list,
      },
      {
        sql: `INSERT INTO sf_versions (${VERSION_COLUMNS}) SELECT r.item_id, 1, ${capturedColumns('r.capture_json')}
        FROM ${intents} JOIN sf_incoming r ON r.revision=a.revision`,
        params: list,
      },
      { sql: `UPDATE sf_inbox SET applied=1 WHERE revision IN (SELECT a.revision FROM ${intents})`, params: list },
      {
        sql: "UPDATE sf_apply_intents SET state='committed' WHERE id IN (SELECT value FROM json_each(?))",
        params: list,
      },
      { sql: ADVANCE_APPLIED },
    ])
    const committed = new Set(rows.map(({ id }) => id))
    return places.filter(({ id }) => committed.has(id))
  })
