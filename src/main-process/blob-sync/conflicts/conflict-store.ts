import { randomUUID } from 'node:crypto'
import type { FileApi } from '#shared/files/index.ts'
import { sharedBindingLease, type ConflictRecord, type SyncBindingRef } from '#shared/sync/service/index.ts'
import { saveNoteEditors } from '../../vault/note-texts/index.ts'
import { contentHash } from '../ground/index.ts'
import {
  type ConflictWork,
  flagConflictForReview,
  prepareConflictResolution,
  recoverConflictResolution,
  recoverPendingConflictResolutions,
} from './carry-out-choice.ts'
import {
  bindingParams,
  checkBinding,
  checkNewConflict,
  CONFLICT_COMPARE_MAX_BYTES,
  OF_BINDING,
  readConflict,
  readConflicts,
  resolveBindingPath,
} from './conflict-records.ts'
import {
  archiveConflictJournal,
  ConflictReviewRequiredError,
  findConflictEntry,
  readConflictJournal,
} from './resolution-journal.ts'
import type { ConflictOptions, ConflictStore } from './types.ts'

const REVIEWABLE = "(status = 'unresolved' OR reviewed_at IS NULL)"
const GONE = 'That conflict is no longer available.'

async function underLease<Result>(
  binding: SyncBindingRef,
  { lease }: ConflictOptions,
  work: () => Promise<Result>,
): Promise<Result> {
  checkBinding(binding)
  return sharedBindingLease.withLease(binding, lease, work)
}

const RECORD = `INSERT INTO sync_conflicts (id, local_vault_path, remote_vault_id, original_path, conflict_copy_path,
    original_kept, file_kind, status, resolution, created_at, resolved_at)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (local_vault_path, remote_vault_id, original_path, conflict_copy_path) DO UPDATE SET
    original_kept = excluded.original_kept, file_kind = excluded.file_kind, status = excluded.status,
    resolution = excluded.resolution, resolved_at = excluded.resolved_at, reviewed_at = NULL`

/** Returns what the choice will work on, with the text that is still in an editor. */
async function readVersion(files: FileApi, path: string, { fileKind }: ConflictRecord) {
  await saveNoteEditors(path)
  const { isDirectory, size } = await files.stat(path)
  if (isDirectory || (fileKind === 'text' && size > CONFLICT_COMPARE_MAX_BYTES))
    throw new Error('This conflict is too large to compare in Yorv.')
  const bytes = await files.readFileBytes(path)
  return { hash: contentHash(bytes), text: fileKind === 'text' ? Buffer.from(bytes).toString('utf8') : null }
}

/** The user has looked at what was kept without asking, and chooses after all. */
async function reopen({ db, binding }: ConflictWork, record: ConflictRecord): Promise<ConflictRecord> {
  const { changes } = await db.run(
    `UPDATE sync_conflicts SET status = 'unresolved', resolution = NULL, resolved_at = NULL
     WHERE id = ? AND ${OF_BINDING} AND status = 'resolved' AND resolution = 'both' AND reviewed_at IS NULL`,
    [record.id, ...bindingParams(binding)],
  )
  if (changes !== 1) throw new Error('That conflict changed before it could be reviewed.')
  return { ...record, status: 'unresolved', resolution: null, resolvedAt: null }
}

export const conflictStore: ConflictStore = {
  recoverPending: (db, files, binding, options = {}) =>
    underLease(binding, options, async () => {
      await options.assertBindingActive?.()
      await recoverPendingConflictResolutions({ db, files, binding, options })
    }),

  record: (db, binding, conflicts, options = {}) =>
    underLease(binding, options, async () => {
      const { resolvedAsBoth } = options
      const checked = conflicts.map(checkNewConflict)
      if ((await readConflictJournal(db, binding)).some(({ reviewRequired }) => !reviewRequired))
        throw new Error('Pending conflict resolution must be recovered before recording new conflicts.')
      await db.transaction(async (scope) => {
        const at = Date.now()
        const state = resolvedAsBoth ? ['resolved', 'both', at, at] : ['unresolved', null, at, null]
        for (const { originalPath, conflictCopyPath, originalKept, fileKind } of checked) {
          const paths = [originalPath, conflictCopyPath]
          await scope.run(RECORD, [randomUUID(), ...bindingParams(binding), ...paths, originalKept, fileKind, ...state])
        }
      })
    }),

  listReviewable: (db, files, binding, options = {}) =>
    underLease(binding, options, async () => {
      const { assertBindingActive } = options
      await assertBindingActive?.()
      await recoverPendingConflictResolutions({ db, files, binding, options })
      const open: ConflictRecord[] = []
      const settled: ConflictRecord[] = []
      for (const record of await readConflicts(db, binding, REVIEWABLE)) {
        const versions = [record.originalPath, record.conflictCopyPath]
        const found = await Promise.all(versions.map((path) => files.exists(resolveBindingPath(binding, path))))
        ;(found.includes(false) ? settled : open).push(record)
      }
      if (settled.length === 0) return open

      await assertBindingActive?.()
      await db.transaction(async (scope) => {
        const at = Date.now()
        for (const { id } of settled) {
          await scope.run(
            `UPDATE sync_conflicts SET status = 'resolved', resolution = 'external',
               resolved_at = COALESCE(resolved_at, ?), reviewed_at = ?
             WHERE id = ? AND ${OF_BINDING} AND ${REVIEWABLE}`,
            [at, at, id, ...bindingParams(binding)],
          )
        }
      })
      return open
    }),

  detail: (db, files, binding, id, options = {}) =>
    underLease(binding, options, async () => {
      await options.assertBindingActive?.()
      await recoverPendingConflictResolutions({ db, files, binding, options })
      const record = await readConflict(db, binding, id)
      if (!record || (record.status === 'resolved' && record.reviewedAt !== null)) throw new Error(GONE)
      const recoveryReason = (await findConflictEntry(db, binding, id))?.reviewReason ?? null
      const original = await readVersion(files, resolveBindingPath(binding, record.originalPath), record)
      const copy = await readVersion(files, resolveBindingPath(binding, record.conflictCopyPath), record)
      const [mine, theirs] = record.originalKept === 'local' ? [original, copy] : [copy, original]
      const versions = { originalHash: original.hash, copyHash: copy.hash }
      return { record, versions, mineContent: mine.text, theirsContent: theirs.text, recoveryReason }
    }),

  resolve: (db, files, binding, id, choice, versions, options = {}) =>
    underLease(binding, options, async () => {
      if (!['mine', 'theirs', 'both'].includes(choice)) throw new Error('That conflict choice is invalid.')
      const work = { db, files, binding, options }
      await options.assertBindingActive?.()
      const hadReason = (await findConflictEntry(db, binding, id))?.reviewRequired ?? false
      await recoverPendingConflictResolutions(work)

      let record = await readConflict(db, binding, id)
      if (!record) throw new Error(GONE)
      if (record.status === 'resolved') {
        if (record.reviewedAt !== null && record.resolution === choice) return record
        if (record.reviewedAt !== null || record.resolution !== 'both') throw new Error(GONE)
        record = await reopen(work, record)
      }

      let entry = await findConflictEntry(db, binding, id)
      if (entry?.reviewRequired) {
        // The user must see the reason before choosing again.
        if (!hadReason) throw new Error(entry.reviewReason ?? 'Review the current versions again.')
        await archiveConflictJournal(db, entry, options)
        entry = undefined
      }
      entry ??= await prepareConflictResolution(work, record, choice, versions)
      if (entry.choice !== choice) throw new Error('A different conflict choice is already being recovered.')
      await options.assertBindingActive?.()
      try {
        return await recoverConflictResolution(work, entry)
      } catch (error) {
        if (error instanceof ConflictReviewRequiredError) await flagConflictForReview(work, entry, error)
        throw error
      }
    }),
}
