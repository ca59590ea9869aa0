import { randomUUID } from 'node:crypto'
import type { FileApi } from '#shared/files/index.ts'
import { pathDirName } from '#shared/paths/index.ts'
import type { ConflictChoice, ConflictRecord, ConflictVersions, SyncBindingRef } from '#shared/sync/service/index.ts'
import type { CallbackDb, Scope } from '../../database/types.ts'
import { adoptNoteFile, saveNoteEditors } from '../../vault/note-texts/index.ts'
import { holdVaultFiles } from '../changes/index.ts'
import { contentHash } from '../ground/index.ts'
import { protectionReplacementIntents } from '../protection-replacements.ts'
import { bindingParams, OF_BINDING, readConflict, resolveBindingPath } from './conflict-records.ts'
import {
  advanceConflictEntry,
  checkConsistency,
  CONFLICT_RESOLUTIONS_DIR,
  conflictRecoveryPaths,
  type ConflictResolutionJournalEntry,
  ConflictReviewRequiredError,
  deleteCommittedEntry,
  insertConflictEntry,
  invalidEntry,
  isOriginalChosen,
  markForReview,
  readConflictJournal,
} from './resolution-journal.ts'
import type { ConflictOptions } from './types.ts'

/** What every step works on. */
export interface ConflictWork {
  db: CallbackDb
  files: FileApi
  binding: SyncBindingRef
  options: ConflictOptions
}

const CHANGED_SINCE_REVIEW =
  'One of the versions has changed since you looked at them, so no file was touched. Choose again from the present versions.'
const CHANGED_SINCE_CHOICE =
  'This file changed after your choice. Review the current versions again; the earlier versions are preserved.'
const CHANGED_DURING_CHOICE =
  'This file changed while your choice was being applied. Review its current versions again.'
const OTHER_VERSION_APPEARED =
  'Another version appeared during recovery. Both versions were preserved for another review.'
const NEWER_COPY = 'A newer conflict copy was preserved for review.'
const NO_IDENTITY = 'The original sync identity is missing. Run sync recovery first.'
const DISAGREES = 'A conflict resolution journal disagrees with the durable conflict record.'

const review = (message: string, cause?: unknown): never => {
  throw new ConflictReviewRequiredError(message, { cause })
}

const hashOf = async (files: FileApi, path: string): Promise<string | null> =>
  (await files.exists(path)) ? contentHash(await files.readFileBytes(path)) : null

/** Never onto another file. */
const moveBack = (files: FileApi, from: string, to: string) => files.renameNoReplace?.(from, to).catch(() => {})

async function hasSyncIdentity(db: Scope, { originalPath, remoteVaultId }: ConflictRecord): Promise<boolean> {
  const [row] = await db.query<{ local_version: unknown }>(
    'SELECT local_version FROM sync_state WHERE file_path = ? AND vault_id = ?',
    [originalPath, remoteVaultId],
  )
  return Number.isInteger(row?.local_version)
}

/** Copies both versions to where nothing changes them, and notes the choice. From then on it is carried out. */
export async function prepareConflictResolution(
  { db, files, binding, options }: ConflictWork,
  record: ConflictRecord,
  choice: ConflictChoice,
  versions: ConflictVersions,
): Promise<ConflictResolutionJournalEntry> {
  const { fault } = options
  if (choice !== 'both' && !(await hasSyncIdentity(db, record))) throw new Error(NO_IDENTITY)
  const attempt = { ...binding, conflictId: record.id, attemptId: randomUUID() }
  const paths = conflictRecoveryPaths(attempt)
  const sources = {
    original: resolveBindingPath(binding, record.originalPath),
    copy: resolveBindingPath(binding, record.conflictCopyPath),
  }
  await files.mkdir(resolveBindingPath(binding, CONFLICT_RESOLUTIONS_DIR))
  if (await files.exists(paths.folder)) throw new Error('Conflict recovery directory already exists.')
  for (const source of [sources.original, sources.copy]) {
    await saveNoteEditors(source)
    if (!(await files.exists(source)))
      throw new Error('Both source versions must still exist before resolving this conflict.')
    if ((await files.stat(source)).isDirectory) throw new Error('Conflict source paths must be files.')
  }

  const temporary = paths.temporary(randomUUID())
  try {
    await files.mkdir(temporary)
    await files.copyFile(sources.original, `${temporary}/original.snapshot`)
    await files.copyFile(sources.copy, `${temporary}/copy.snapshot`)
    const originalHash = contentHash(await files.readFileBytes(`${temporary}/original.snapshot`))
    const copyHash = contentHash(await files.readFileBytes(`${temporary}/copy.snapshot`))
    // Keeping both erases nothing.
    const isAsShown = originalHash === versions.originalHash && copyHash === versions.copyHash
    if (choice !== 'both' && !isAsShown) throw new Error(CHANGED_SINCE_REVIEW)
    await files.rename(temporary, paths.folder)
    await fault?.('snapshots_published')

    let selectedHash: string | null = null
    if (choice !== 'both') selectedHash = isOriginalChosen(record, choice) ? originalHash : copyHash
    const createdAt = Date.now()
    const entry: ConflictResolutionJournalEntry = {
      ...attempt,
      reviewRequired: false,
      reviewReason: null,
      choice,
      state: 'prepared',
      originalSnapshotPath: paths.originalSnapshotPath,
      copySnapshotPath: paths.copySnapshotPath,
      originalHash,
      copyHash,
      selectedHash,
      createdAt,
      updatedAt: createdAt,
    }
    await insertConflictEntry(db, entry)
    await fault?.('journal_prepared')
    return entry
  } catch (error) {
    await files.deleteFile(temporary).catch(() => {})
    throw error
  }
}

async function verifySnapshots({ files }: ConflictWork, entry: ConflictResolutionJournalEntry): Promise<void> {
  const paths = conflictRecoveryPaths(entry)
  const isIntact =
    (await hashOf(files, paths.original)) === entry.originalHash && (await hashOf(files, paths.copy)) === entry.copyHash
  if (!isIntact) throw new Error('Conflict recovery snapshots failed verification. No source was deleted.')
}

/** Brings the chosen version to the original's place. The version that lay there is moved aside, never replaced. */
async function publishConflictResult(
  work: ConflictWork,
  entry: ConflictResolutionJournalEntry,
  record: ConflictRecord,
  choice: 'mine' | 'theirs',
): Promise<void> {
  const { binding, options } = work
  const paths = conflictRecoveryPaths(entry)
  const target = resolveBindingPath(binding, record.originalPath)
  const source = isOriginalChosen(record, choice) ? paths.original : paths.copy
  await verifySnapshots(work, entry)
  await saveNoteEditors(target).catch((error: unknown) => review(CHANGED_SINCE_CHOICE, error))

  await holdVaultFiles(work.files, [target], async (files) => {
    const current = await hashOf(files, target)
    if (current !== entry.selectedHash) {
      if (!files.renameNoReplace) throw new Error('Safe conflict publication is unavailable on this device.')
      if (current !== null && current !== entry.originalHash) review(CHANGED_SINCE_CHOICE)
      const previous = await hashOf(files, paths.previous)
      if (previous !== null && previous !== entry.originalHash)
        review('A recovery version changed. All versions were preserved for another review.')
      if (!(await files.exists(paths.publish))) await files.copyFile(source, paths.publish)
      if ((await hashOf(files, paths.publish)) !== entry.selectedHash)
        throw new Error('The chosen conflict result failed verification.')

      if (current !== null) {
        if (previous !== null) review(OTHER_VERSION_APPEARED)
        await files.rename(target, paths.previous)
        await options.fault?.('original_quarantined')
        if ((await hashOf(files, paths.previous)) !== entry.originalHash) {
          await moveBack(files, paths.previous, target)
          review(CHANGED_SINCE_CHOICE)
        }
      }
      await files.mkdir(pathDirName(target))
      try {
        await files.renameNoReplace(paths.publish, target)
      } catch (error) {
        if (await files.exists(target)) review(OTHER_VERSION_APPEARED, error)
        throw error
      }
      adoptNoteFile(target)
    }
    if ((await hashOf(files, target)) !== entry.selectedHash) review(CHANGED_DURING_CHOICE)
  })
  await options.fault?.('result_published')
}

async function commitConflictResolution(
  { db, files, binding, options }: ConflictWork,
  entry: ConflictResolutionJournalEntry,
  record: ConflictRecord,
): Promise<ConflictRecord> {
  const { assertBindingActive } = options
  const { choice, selectedHash } = entry
  const original = await hashOf(files, resolveBindingPath(binding, record.originalPath))
  if (choice === 'both') {
    const copy = await hashOf(files, resolveBindingPath(binding, record.conflictCopyPath))
    if (original !== entry.originalHash || copy !== entry.copyHash)
      review('A version changed while keeping both. Review the current versions again.')
  } else if (original !== selectedHash) review(CHANGED_DURING_CHOICE)

  const resolvedAt = Date.now()
  await db.transaction(async (scope) => {
    await assertBindingActive?.(scope)
    if (choice !== 'both') {
      const { changes } = await scope.run(
        `UPDATE sync_state SET local_version = local_version + 1, sync_status = 'pending_upload'
         WHERE file_path = ? AND vault_id = ?`,
        [record.originalPath, record.remoteVaultId],
      )
      if (changes !== 1) throw new Error('The original sync identity changed.')
      const { originalPath, conflictCopyPath } = record
      await protectionReplacementIntents.add(scope, record.remoteVaultId, {
        createdPaths: [originalPath],
        deletedPaths: [conflictCopyPath],
      })
    }
    const { changes } = await scope.run(
      `UPDATE sync_conflicts SET status = 'resolved', resolution = ?, resolved_at = ?, reviewed_at = ?
       WHERE id = ? AND ${OF_BINDING} AND status = 'unresolved'`,
      [choice, resolvedAt, resolvedAt, record.id, ...bindingParams(binding)],
    )
    if (changes !== 1) throw new Error('The conflict record changed during resolution.')
    if (!(await advanceConflictEntry(scope, entry, ['prepared', 'result_published'], 'committed')))
      throw new Error('The conflict resolution journal changed.')
  })
  return { ...record, status: 'resolved', resolution: choice, resolvedAt, reviewedAt: resolvedAt }
}

/** Takes the copy out of the vault, unless it was changed or both stay, and then all that recovery would have needed. */
async function retireConflictArtifacts(
  { db, files, binding, options }: ConflictWork,
  entry: ConflictResolutionJournalEntry,
  record: ConflictRecord,
): Promise<void> {
  const paths = conflictRecoveryPaths(entry)
  const copyPath = resolveBindingPath(binding, record.conflictCopyPath)
  await options.assertBindingActive?.()
  if (entry.choice !== 'both') {
    await saveNoteEditors(copyPath).catch((error: unknown) => review(NEWER_COPY, error))
    await holdVaultFiles(files, [copyPath], async (held) => {
      const retired = await hashOf(held, paths.retiredCopy)
      const copy = await hashOf(held, copyPath)
      if ([retired, copy].some((hash) => hash !== null && hash !== entry.copyHash)) review(NEWER_COPY)
      if (copy === null || retired !== null) return
      await held.rename(copyPath, paths.retiredCopy)
      if ((await hashOf(held, paths.retiredCopy)) === entry.copyHash) return
      await moveBack(held, paths.retiredCopy, copyPath)
      review(NEWER_COPY)
    })
    await options.fault?.('conflict_copy_deleted')
  }
  const kept: [string, string][] = [
    [paths.previous, entry.originalHash],
    [paths.retiredCopy, entry.copyHash],
  ]
  for (const [path, expected] of kept) {
    const hash = await hashOf(files, path)
    if (hash !== null && hash !== expected) review('A changed conflict recovery artifact was preserved for review.')
  }
  if (await files.exists(paths.folder)) await files.deleteFile(paths.folder)
  await options.fault?.('artifacts_deleted')
  await deleteCommittedEntry(db, entry)
}

/** Carries the choice out to its end, from wherever it stopped. */
export async function recoverConflictResolution(
  work: ConflictWork,
  entry: ConflictResolutionJournalEntry,
): Promise<ConflictRecord> {
  const { db, binding, options } = work
  const { choice } = entry
  const record = await readConflict(db, binding, entry.conflictId)
  if (!record) throw invalidEntry()
  checkConsistency(entry, record)
  if (record.status === 'resolved') {
    if (record.resolution !== choice || entry.state !== 'committed') throw new Error(DISAGREES)
    await retireConflictArtifacts(work, entry, record)
    return record
  }
  if (entry.state === 'committed') throw new Error(DISAGREES)

  if (choice !== 'both') {
    await options.assertBindingActive?.()
    if (!(await hasSyncIdentity(db, record))) review(NO_IDENTITY)
    if (entry.state === 'prepared') {
      await publishConflictResult(work, entry, record, choice)
      if (!(await advanceConflictEntry(db, entry, ['prepared'], 'result_published')))
        throw new Error('Conflict resolution progress could not be saved.')
      await options.fault?.('result_state_persisted')
    }
  }
  await verifySnapshots(work, entry)
  await options.assertBindingActive?.()
  const resolved = await commitConflictResolution(work, entry, record)
  await options.fault?.('resolution_committed')
  try {
    await retireConflictArtifacts(work, { ...entry, state: 'committed' }, resolved)
  } catch (error) {
    // What is left over is removed by the next recovery.
    if (error instanceof ConflictReviewRequiredError || options.fault) throw error
  }
  return resolved
}

/** Reopens the conflict with the reason, and puts back what was moved where its place is free. */
export async function flagConflictForReview(
  { db, files, binding, options }: ConflictWork,
  entry: ConflictResolutionJournalEntry,
  error: ConflictReviewRequiredError,
): Promise<void> {
  const record = await readConflict(db, binding, entry.conflictId)
  if (!record) throw error
  checkConsistency(entry, record)
  const paths = conflictRecoveryPaths(entry)
  await moveBack(files, paths.previous, resolveBindingPath(binding, record.originalPath))
  await moveBack(files, paths.retiredCopy, resolveBindingPath(binding, record.conflictCopyPath))
  await markForReview(db, entry, error.message, options)
}

export async function recoverPendingConflictResolutions(work: ConflictWork): Promise<void> {
  for (const entry of await readConflictJournal(work.db, work.binding)) {
    if (entry.reviewRequired) continue
    try {
      await recoverConflictResolution(work, entry)
    } catch (error) {
      if (!(error instanceof ConflictReviewRequiredError)) throw error
      await flagConflictForReview(work, entry, error)
    }
  }
}
