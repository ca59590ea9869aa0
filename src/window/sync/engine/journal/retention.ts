import type { Scope } from '#shared/database/index.ts'
import { DAY_MS } from '#shared/paths/index.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import {
  compactableIncoming,
  compactableIntent,
  compactableVersion,
  hasBody,
  withoutBody,
} from '#shared/sync/journal-schema.ts'
import { isIntegerIn } from '../protocol/index.ts'
import { inRun } from './control.ts'
import type { JournalContext, RunToken } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'

export interface RetentionOptions {
  /** How long content stays that nothing needs. */
  retentionMs: number
  /** The least time between two passes, unless forced. */
  intervalMs: number
  limit: number
  force: boolean
}

export interface RetentionPass {
  ran: boolean
  marked: number
  compacted: number
  artifactsDue: number
  /** A page was full. */
  more: boolean
}

const MOST_KEYS = 256
/** Between two passes of a machine that is in use. */
const LONGEST_BREAK_MS = 90 * DAY_MS
const RESOLUTION = 'resolution:'
const INTENT_CAPTURES = ['before_json', 'target_before_json', 'merged_json']

/** How the rows `r` of each kind are found by the key of their mark, and how they lose their content. */
const KINDS = {
  version: {
    table: 'sf_versions r',
    key: "r.item_id||':'||r.generation",
    isNamed: (key: string) => `r.item_id=substr(${key},1,36) AND r.generation=CAST(substr(${key},38) AS INTEGER)`,
    isCompactable: compactableVersion('r'),
    hasContent: "r.ciphertext_base64<>''",
    empty: "ciphertext_base64=''",
  },
  incoming: {
    table: 'sf_incoming r',
    key: 'CAST(r.revision AS TEXT)',
    isNamed: (key: string) => `r.revision=CAST(${key} AS INTEGER)`,
    isCompactable: compactableIncoming('r'),
    hasContent: hasBody('r.capture_json'),
    empty: `capture_json=${withoutBody('r.capture_json')}`,
  },
  intent: {
    table: 'sf_apply_intents r',
    key: 'r.id',
    isNamed: (key: string) => `r.id=${key}`,
    isCompactable: compactableIntent('r'),
    hasContent: `(${INTENT_CAPTURES.map((column) => hasBody(`r.${column}`)).join(' OR ')})`,
    empty: INTENT_CAPTURES.map(
      (column) =>
        `${column}=CASE WHEN ${hasBody(`r.${column}`)} THEN ${withoutBody(`r.${column}`)} ELSE r.${column} END`,
    ).join(', '),
  },
}

const FINISHED_INTENTS = `sf_apply_intents r INDEXED BY sf_apply_intents_finished
  WHERE r.state IN ('committed','superseded') AND ${compactableIntent('r')}`
const COMMITTED_RESOLUTIONS = "sf_resolutions r WHERE r.state='committed'"

/** Marks rows from when on nothing needs them. */
async function mark(tx: Scope, kind: string, key: string, rows: string, now: number, limit: number): Promise<number> {
  const { changes } = await tx.run(
    `INSERT INTO sf_retention_marks (kind, key, eligible_at) SELECT ?, ${key}, ? FROM ${rows}
      AND NOT EXISTS(SELECT 1 FROM sf_retention_marks m WHERE m.kind=? AND m.key=${key}) LIMIT ?`,
    [kind, now, kind, limit],
  )
  return changes
}

/** Empties the rows that were marked long enough ago and that still nothing needs. */
async function compact(tx: Scope, kind: keyof typeof KINDS, now: number, cutoff: number, limit: number) {
  const { table, isNamed, isCompactable, hasContent, empty } = KINDS[kind]
  const due = await tx.query<{ key: string }>(
    `SELECT key FROM sf_retention_marks INDEXED BY sf_retention_due
    WHERE kind=? AND compacted_at IS NULL AND eligible_at<=? ORDER BY eligible_at, key LIMIT ?`,
    [kind, cutoff, limit],
  )
  if (due.length === 0) return { due: 0, compacted: 0 }
  const keys = JSON.stringify(due.map(({ key }) => key))
  const { changes } = await tx.run(
    `UPDATE ${table.replace(' ', ' AS ')} SET ${empty} FROM json_each(?) due
    WHERE ${isNamed('due.value')} AND ${hasContent} AND ${isCompactable}`,
    [keys],
  )
  // Something needs these again: their time starts anew once it does not.
  await tx.run(
    `DELETE FROM sf_retention_marks WHERE kind=? AND key IN (SELECT value FROM json_each(?))
      AND EXISTS(SELECT 1 FROM ${table} WHERE ${isNamed('sf_retention_marks.key')} AND ${hasContent})`,
    [kind, keys],
  )
  await tx.run(
    'UPDATE sf_retention_marks SET compacted_at=? WHERE kind=? AND key IN (SELECT value FROM json_each(?))',
    [now, kind, keys],
  )
  return { due: due.length, compacted: changes }
}

const NOTHING: RetentionPass = { ran: false, marked: 0, compacted: 0, artifactsDue: 0, more: false }

/** Removes content that nothing has needed for the retention time, one page of each kind. */
export async function compactHistory(
  journal: JournalContext,
  token: RunToken,
  now: number,
  { retentionMs, intervalMs, limit, force }: RetentionOptions,
): Promise<RetentionPass> {
  const areTimes = [now, retentionMs, intervalMs].every((time) => isIntegerIn(time, 0))
  assertJournal(areTimes && isIntegerIn(limit, 1, MOST_KEYS), 'invalid-retention')
  return inRun(journal, token, async (tx) => {
    const [last] = await tx.query<{ time: number }>(
      "SELECT eligible_at AS time FROM sf_retention_marks WHERE kind='sweep'",
    )
    if (!force && last) {
      const age = now - last.time
      if (age >= 0 && age < intervalMs) return NOTHING
      // The clock is wrong, or was at the last pass. Nothing may be removed early, nor stay for years.
      if (age < 0 || age > LONGEST_BREAK_MS) {
        await tx.run("UPDATE sf_retention_marks SET eligible_at=? WHERE kind='sweep' OR eligible_at>?", [now, now])
        return NOTHING
      }
    }
    const pass = { ...NOTHING, ran: true }
    for (const kind of ['version', 'incoming', 'intent'] as const) {
      const { table, key, isCompactable } = KINDS[kind]
      const rows = kind === 'intent' ? FINISHED_INTENTS : `${table} WHERE ${isCompactable}`
      const marked = await mark(tx, kind, key, rows, now, limit)
      const { due, compacted } = await compact(tx, kind, now, now - retentionMs, limit)
      pass.marked += marked
      pass.compacted += compacted
      pass.more ||= marked === limit || due === limit
    }
    const folders = { 'r.id': FINISHED_INTENTS, [`'${RESOLUTION}'||r.id`]: COMMITTED_RESOLUTIONS }
    for (const [key, rows] of Object.entries(folders)) {
      const marked = await mark(tx, 'artifact', key, rows, now, limit)
      pass.marked += marked
      pass.more ||= marked === limit
    }
    const [artifacts] = await tx.query<{ due: number }>(
      "SELECT count(*) AS due FROM sf_retention_marks WHERE kind='artifact' AND compacted_at IS NULL",
    )
    pass.artifactsDue = artifacts!.due
    if (!pass.more) {
      await tx.run(
        `INSERT INTO sf_retention_marks (kind, key, eligible_at) VALUES ('sweep','last',?)
        ON CONFLICT (kind, key) DO UPDATE SET eligible_at=excluded.eligible_at`,
        [now],
      )
    }
    return pass
  })
}

/** The intents and resolutions whose recovery folders were marked at or before `cutoff` and are still there. */
export async function dueRecoveryArtifacts(
  journal: JournalContext,
  token: RunToken,
  cutoff: number,
  limit: number,
): Promise<string[]> {
  assertJournal(Number.isSafeInteger(cutoff) && isIntegerIn(limit, 1, MOST_KEYS), 'invalid-retention')
  const rows = await inRun(journal, token, (tx) =>
    tx.query<{ key: string }>(
      `SELECT m.key FROM sf_retention_marks m INDEXED BY sf_retention_due
      WHERE m.kind='artifact' AND m.compacted_at IS NULL AND m.eligible_at<=? AND (
        EXISTS(SELECT 1 FROM sf_apply_intents r WHERE r.id=m.key AND ${compactableIntent('r')})
        OR EXISTS(SELECT 1 FROM sf_resolutions r WHERE '${RESOLUTION}'||r.id=m.key AND r.state='committed'))
      ORDER BY m.eligible_at, m.key LIMIT ?`,
      [cutoff, limit],
    ),
  )
  return rows.map(({ key }) => key)
}

export interface RecoveredPath {
  key: string
  itemId: string
  path: string
}

/**
 * The files whose earlier texts lie in these recovery folders. Those that sync may still need are left out. CROSS JOIN keeps
 * SQLite from going through all intents for each call.
 */
export async function recoveredPaths(
  journal: JournalContext,
  token: RunToken,
  keys: readonly string[],
): Promise<RecoveredPath[]> {
  assertJournal(keys.length <= MOST_KEYS, 'invalid-retention')
  const given = JSON.stringify(keys)
  return inRun(journal, token, (tx) =>
    tx.query<RecoveredPath & Record<string, string>>(
      `SELECT DISTINCT r.key, r.item_id AS itemId, side.value AS path FROM (
        SELECT k.value AS key, r.item_id, r.source_path, r.target_path FROM json_each(?) k CROSS JOIN sf_apply_intents r ON r.id=k.value
        WHERE ${compactableIntent('r')}
        UNION ALL
        SELECT k.value, r.item_id, r.source_path, r.target_path FROM json_each(?) k
        JOIN sf_resolutions s ON s.id=substr(k.value, ${RESOLUTION.length + 1}) AND s.state='committed'
        JOIN sf_apply_intents r ON r.id=s.case_id
        WHERE k.value LIKE '${RESOLUTION}%'
      ) r, json_each(json_array(r.source_path, r.target_path)) side WHERE side.value IS NOT NULL`,
      [given, given],
    ),
  )
}

export async function recoveryArtifactsRemoved(
  journal: JournalContext,
  token: RunToken,
  keys: readonly string[],
  now: number,
): Promise<void> {
  const areKeys = keys.every((key) => isUuidV4(key.startsWith(RESOLUTION) ? key.slice(RESOLUTION.length) : key))
  assertJournal(keys.length <= MOST_KEYS && areKeys && Number.isSafeInteger(now), 'invalid-retention')
  await inRun(journal, token, (tx) =>
    tx.run(
      `UPDATE sf_retention_marks SET compacted_at=max(?,eligible_at)
      WHERE kind='artifact' AND compacted_at IS NULL AND key IN (SELECT value FROM json_each(?))`,
      [now, JSON.stringify(keys)],
    ),
  )
}
