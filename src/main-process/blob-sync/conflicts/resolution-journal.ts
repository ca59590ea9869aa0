import { z } from 'zod'
import { sha256Hex } from '#shared/sync/sha256.ts'
import type { ConflictRecord, SyncBindingRef } from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import { bindingParams, idSchema, OF_BINDING, resolveBindingPath, syncPathSchema } from './conflict-records.ts'
import type { ConflictOptions } from './types.ts'

export const CONFLICT_RESOLUTIONS_DIR = '/.yorv/conflict-resolutions'

/** What happened to a file since the choice needs the user. Nothing was deleted; the message says what to do. */
export class ConflictReviewRequiredError extends Error {
  override readonly name = 'ConflictReviewRequiredError'
}

const hashSchema = z.string().regex(/^[0-9a-f]{64}$/)

const entrySchema = z
  .object({
    attemptId: z.string(),
    reviewRequired: z.union([z.literal(0), z.literal(1)]).transform(Boolean),
    reviewReason: z.string().nullable(),
    conflictId: idSchema,
    localVaultPath: idSchema,
    remoteVaultId: idSchema,
    choice: z.enum(['mine', 'theirs', 'both']),
    state: z.enum(['prepared', 'result_published', 'committed']),
    originalSnapshotPath: syncPathSchema,
    copySnapshotPath: syncPathSchema,
    originalHash: hashSchema,
    copyHash: hashSchema,
    selectedHash: hashSchema.nullable(),
    createdAt: z.int(),
    updatedAt: z.int(),
  })
  .refine(({ choice, selectedHash }) => (selectedHash === null) === (choice === 'both'))

/** How far the user's choice for one conflict has been carried out. */
export type ConflictResolutionJournalEntry = z.infer<typeof entrySchema>

const COLUMNS = {
  conflictId: 'conflict_id',
  localVaultPath: 'local_vault_path',
  remoteVaultId: 'remote_vault_id',
  choice: 'choice',
  state: 'state',
  originalSnapshotPath: 'original_snapshot_path',
  copySnapshotPath: 'copy_snapshot_path',
  originalHash: 'original_hash',
  copyHash: 'copy_hash',
  selectedHash: 'selected_hash',
  createdAt: 'created_at',
  updatedAt: 'updated_at',
  attemptId: 'attempt_id',
  reviewRequired: 'review_required',
  reviewReason: 'review_reason',
} as const satisfies Record<keyof ConflictResolutionJournalEntry, string>

type Field = keyof typeof COLUMNS
const FIELDS = Object.keys(COLUMNS) as Field[]
const SELECT = FIELDS.map((field) => `${COLUMNS[field]} AS ${field}`).join(', ')
const OF_ENTRY = `conflict_id = ? AND ${OF_BINDING}`

export const invalidEntry = (cause?: unknown) =>
  new Error('A conflict resolution journal is invalid. No files were changed.', { cause })

const entryParams = (entry: ConflictResolutionJournalEntry) => [entry.conflictId, ...bindingParams(entry)]

/** The oldest first. */
export async function readConflictJournal(
  db: Scope,
  binding: SyncBindingRef,
): Promise<ConflictResolutionJournalEntry[]> {
  const rows = await db.query(
    `SELECT ${SELECT} FROM sync_conflict_resolution_journal WHERE ${OF_BINDING} ORDER BY created_at, conflict_id`,
    bindingParams(binding),
  )
  return rows.map((row) => {
    const checked = entrySchema.safeParse(row)
    if (!checked.success) throw invalidEntry(checked.error)
    return checked.data
  })
}

export const findConflictEntry = async (db: Scope, binding: SyncBindingRef, conflictId: string) =>
  (await readConflictJournal(db, binding)).find((entry) => entry.conflictId === conflictId)

export async function insertConflictEntry(db: Scope, entry: ConflictResolutionJournalEntry): Promise<void> {
  const values = FIELDS.map((field) => (field === 'reviewRequired' ? Number(entry[field]) : entry[field]))
  const { changes } = await db.run(
    `INSERT INTO sync_conflict_resolution_journal (${Object.values(COLUMNS).join(', ')})
     VALUES (${FIELDS.map(() => '?').join(', ')})`,
    values,
  )
  if (changes !== 1) throw new Error('Conflict resolution intent could not be saved.')
}

/** Moves the entry on, unless it is in none of the given states. */
export async function advanceConflictEntry(
  db: Scope,
  entry: ConflictResolutionJournalEntry,
  from: readonly ConflictResolutionJournalEntry['state'][],
  to: ConflictResolutionJournalEntry['state'],
): Promise<boolean> {
  const { changes } = await db.run(
    `UPDATE sync_conflict_resolution_journal SET state = ?, updated_at = ?
     WHERE ${OF_ENTRY} AND state IN (${from.map(() => '?').join(', ')})`,
    [to, Date.now(), ...entryParams(entry), ...from],
  )
  return changes === 1
}

export const deleteCommittedEntry = (db: Scope, entry: ConflictResolutionJournalEntry) =>
  db.run(`DELETE FROM sync_conflict_resolution_journal WHERE ${OF_ENTRY} AND state = 'committed'`, entryParams(entry))

export async function markForReview(
  db: Scope,
  entry: ConflictResolutionJournalEntry,
  reason: string,
  { assertBindingActive }: ConflictOptions,
): Promise<void> {
  await db.transaction(async (scope) => {
    await assertBindingActive?.(scope)
    await scope.run(
      `UPDATE sync_conflict_resolution_journal SET review_required = 1, review_reason = ?, updated_at = ?
       WHERE ${OF_ENTRY}`,
      [reason, Date.now(), ...entryParams(entry)],
    )
    await scope.run(
      `UPDATE sync_conflicts SET status = 'unresolved', resolution = NULL, resolved_at = NULL, reviewed_at = NULL
       WHERE id = ? AND ${OF_BINDING}`,
      entryParams(entry),
    )
  })
}

/** The user has chosen again: the old attempt is kept only as history, with its folder. */
export async function archiveConflictJournal(
  db: Scope,
  entry: ConflictResolutionJournalEntry,
  { assertBindingActive }: ConflictOptions,
): Promise<void> {
  await db.transaction(async (scope) => {
    await assertBindingActive?.(scope)
    await scope.run(
      `INSERT INTO sync_conflict_resolution_history
         (id, conflict_id, local_vault_path, remote_vault_id, journal_json, recorded_at) VALUES (?, ?, ?, ?, ?, ?)`,
      [recoveryKey(entry), ...entryParams(entry), JSON.stringify(entry), Date.now()],
    )
    const { changes } = await scope.run(
      `DELETE FROM sync_conflict_resolution_journal WHERE ${OF_ENTRY} AND review_required = 1`,
      entryParams(entry),
    )
    if (changes !== 1) throw new Error('The conflict recovery choice changed.')
  })
}

type Attempt = Pick<ConflictResolutionJournalEntry, 'conflictId' | 'localVaultPath' | 'remoteVaultId' | 'attemptId'>

function recoveryKey({ localVaultPath, remoteVaultId, conflictId, attemptId }: Attempt): string {
  const parts = ['sync-conflict-resolution', localVaultPath, remoteVaultId, conflictId]
  return sha256Hex([...parts, ...(attemptId ? [attemptId] : [])].join('\0'))
}

/** Returns the paths that keep all versions until an attempt has ended. */
export function conflictRecoveryPaths(attempt: Attempt) {
  const key = recoveryKey(attempt)
  const logicalFolder = `${CONFLICT_RESOLUTIONS_DIR}/${key}`
  const folder = resolveBindingPath(attempt, logicalFolder)
  return {
    folder,
    temporary: (id: string) => resolveBindingPath(attempt, `${CONFLICT_RESOLUTIONS_DIR}/.${key}-${id}.tmp`),
    originalSnapshotPath: `${logicalFolder}/original.snapshot`,
    copySnapshotPath: `${logicalFolder}/copy.snapshot`,
    original: `${folder}/original.snapshot`,
    copy: `${folder}/copy.snapshot`,
    /** The chosen version, on its way to the original's place. */
    publish: `${folder}/publish.snapshot`,
    /** The original that gave way to it. */
    previous: `${folder}/previous.snapshot`,
    retiredCopy: `${folder}/retired-copy.snapshot`,
  }
}

export const isOriginalChosen = ({ originalKept }: ConflictRecord, choice: 'mine' | 'theirs') =>
  (choice === 'mine') === (originalKept === 'local')

export function checkConsistency(entry: ConflictResolutionJournalEntry, record: ConflictRecord): void {
  const paths = conflictRecoveryPaths(entry)
  const { choice, originalHash, copyHash } = entry
  let selectedHash: string | null = null
  if (choice !== 'both') selectedHash = isOriginalChosen(record, choice) ? originalHash : copyHash
  const isConsistent =
    entry.conflictId === record.id &&
    entry.localVaultPath === record.localVaultPath &&
    entry.remoteVaultId === record.remoteVaultId &&
    entry.originalSnapshotPath === paths.originalSnapshotPath &&
    entry.copySnapshotPath === paths.copySnapshotPath &&
    entry.selectedHash === selectedHash
  if (!isConsistent) throw invalidEntry()
}
