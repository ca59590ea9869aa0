import type { FileApi } from '#shared/files/index.ts'
import { LOCKED_FILE_SUFFIX, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import {
  type BindingEndpoint,
  type BindingLeaseToken,
  sharedBindingLease,
  type SyncRunConnection,
} from '#shared/sync/service/index.ts'
import type { CallbackDb } from '../../database/types.ts'
import { bindingFingerprint, SyncSelectiveRecoveryRequiredError } from '../binding-identity.ts'
import { moveSyncStateRow } from '../ground/index.ts'
import type { PullMutation, PullRecoveryHooks, PullRenameMutation } from '../run/types.ts'
import { compensate } from './compensate.ts'
import { createDeletedFiles } from './deleted-files.ts'
import { holdVaultFiles } from './hold-vault-files.ts'
import { keepFiles } from './keep-files.ts'
import { desiredPostimageState, sameFileState } from './local-mutations.ts'
import { type OperationFiles, publishDelete, publishRename, publishWrite } from './publish.ts'
import {
  artifactPaths,
  hasPullOperationCommit,
  readFileState,
  recoveryErrorName,
  toSelectiveRecoveryRequiredError,
} from './recovery-records.ts'
import type { SelectiveRecoveryStore } from './recovery-store.ts'
import type {
  RecoveryOperation,
  RecoveryOutcome,
  RecoveryRunJournal,
  RetirementReason,
  SelectiveRecoveryJournal,
} from './types.ts'

export interface RecoveryJournalOptions {
  store: SelectiveRecoveryStore
  db: CallbackDb
  /** Confined to the binding's folder. */
  fs: FileApi
  binding: BindingEndpoint
  /** Returns the lease of the current run. Without one, each call waits for its turn. */
  getLease?(): BindingLeaseToken | undefined
}

const refuse = (code: string): never => {
  throw new SyncSelectiveRecoveryRequiredError(code)
}

async function withCode<Result>(code: string, step: () => Promise<Result>): Promise<Result> {
  try {
    return await step()
  } catch (error) {
    throw toSelectiveRecoveryRequiredError(code, error)
  }
}

const isOpen = ({ phase }: RecoveryOperation) => phase !== 'retired'
const isSameChange = (one: PullMutation, other: PullMutation) => JSON.stringify(one) === JSON.stringify(other)

/**
 * Follows the run of one binding. What recovery needs is on the disk before a file is touched: the change, what the path
 * held, and whose the staging file is. How far the change came, recovery sees from the files and the database.
 */
export function createSelectiveRecoveryJournal({
  store,
  db,
  fs,
  binding,
  getLease,
}: RecoveryJournalOptions): SelectiveRecoveryJournal {
  const fingerprint = bindingFingerprint(binding)
  const endpoint = { localVaultPath: binding.localPath, remoteVaultId: binding.remoteVaultId }
  let run: RecoveryRunJournal | null = null
  let isMutating: Promise<void> | null = null

  const absolute = (path: string) => toAbsoluteVaultPath(binding.localPath, path)
  const deletedFiles = createDeletedFiles(fs, binding.localPath)
  const requireRun = () => run ?? refuse('selective_recovery_run_missing')
  const requireOperation = ({ operationId }: PullMutation) =>
    requireRun().operations[operationId] ?? refuse('selective_recovery_operation_missing')

  /** The files of a change, by absolute path. */
  function filesOf(files: FileApi, { mutation }: RecoveryOperation): OperationFiles {
    const { preimagePath, postimagePath, renamePath } = artifactPaths(requireRun().runId, mutation)
    const place = (path: string | null) => (path === null ? null : absolute(path))
    return {
      fs: files,
      preimage: place(preimagePath),
      postimage: place(postimagePath),
      renaming: place(renamePath),
      staging: mutation.kind === 'write' ? absolute(mutation.stagingPath) : null,
      target: absolute(mutation.kind === 'rename' ? mutation.newPath : mutation.path),
      source: mutation.kind === 'rename' ? absolute(mutation.oldPath) : null,
    }
  }

  async function persistRun(phase: RecoveryRunJournal['phase']): Promise<void> {
    const { operations: _, ...header } = Object.assign(requireRun(), { phase, updatedAt: Date.now() })
    await withCode('selective_recovery_journal_write_failed', () => store.saveRun(header))
  }

  async function persistOperation(operation: RecoveryOperation, change: Partial<RecoveryOperation>): Promise<void> {
    Object.assign(operation, { updatedAt: Date.now(), ...change })
    await withCode('selective_recovery_journal_write_failed', () =>
      store.saveOperation(fingerprint, requireRun().runId, operation),
    )
  }

  /** What another device has deleted can be had back for some days, but no plain text of what it has protected. */
  async function discard(file: string, { mutation }: RecoveryOperation, reason: RetirementReason): Promise<void> {
    const isDeletion = mutation.kind === 'delete' && reason === 'committed'
    if (isDeletion && !(await fs.exists(absolute(mutation.path + LOCKED_FILE_SUFFIX))))
      await deletedFiles.keep(file, mutation.path)
    else await fs.deleteFile(file)
  }

  /** Removes what the change has set aside, when it is what the change has left there. */
  async function retire(operation: RecoveryOperation, reason: RetirementReason): Promise<void> {
    const { mutation } = operation
    const { preimage, postimage, staging, renaming } = filesOf(fs, operation)
    const desired = desiredPostimageState(mutation)
    const artifacts = [
      { path: preimage, holds: mutation.kind === 'rename' ? null : mutation.expected },
      { path: postimage, holds: desired },
      { path: renaming, holds: null },
    ]
    await withCode('selective_recovery_retirement_failed', async () => {
      for (const { path, holds } of artifacts) {
        if (path === null || !(await fs.exists(path))) continue
        if (!holds || !sameFileState(await readFileState(fs, path), holds))
          refuse('selective_recovery_artifact_ownership_mismatch')
        await discard(path, operation, reason)
      }
      // No other change uses its name, so it is this one's, even if the program ended before it was complete.
      if (staging && (await fs.exists(staging))) await fs.deleteFile(staging)
      const at = Date.now()
      await persistOperation(operation, { phase: 'retired', updatedAt: at, retirement: { reason, at } })
    })
  }

  /** A power cut may take the newest rows of the index: not those that tell whose folder this is. */
  async function beginMutating(): Promise<void> {
    await db.execute('PRAGMA wal_checkpoint(PASSIVE)')
    await persistRun('mutating')
  }

  async function prepare(mutation: PullMutation): Promise<void> {
    const { runId, operations } = requireRun()
    const known = operations[mutation.operationId]
    if (known)
      return isSameChange(known.mutation, mutation) ? undefined : refuse('selective_recovery_operation_collision')
    const { preimagePath, postimagePath } = artifactPaths(runId, mutation)
    const createdAt = Date.now()
    const operation: RecoveryOperation = {
      operationId: mutation.operationId,
      mutation,
      phase: 'prepared',
      preimagePath,
      postimagePath,
      createdAt,
      updatedAt: createdAt,
    }
    operations[mutation.operationId] = operation
    await (isMutating ??= beginMutating())
    await persistOperation(operation, {})
  }

  async function claimStage(mutation: PullMutation): Promise<void> {
    const operation = requireOperation(mutation)
    if (!isSameChange(operation.mutation, mutation)) refuse('selective_recovery_operation_collision')
    if (operation.stageClaimedAt !== undefined) return
    if (operation.phase !== 'prepared' || operation.outcome) refuse('selective_recovery_stage_claim_not_prepared')
    const { staging } = filesOf(fs, operation)
    if (!staging || !sameFileState(await readFileState(fs, staging), desiredPostimageState(mutation)))
      refuse('selective_recovery_stage_claim_unverified')
    const at = Date.now()
    await persistOperation(operation, { updatedAt: at, stageClaimedAt: at })
  }

  async function publish(mutation: PullMutation, held: FileApi): Promise<void> {
    const operation = requireOperation(mutation)
    // From here on the change may be visible.
    operation.phase = 'publishing'
    const files = filesOf(held, operation)
    if (mutation.kind === 'write') await publishWrite(mutation, files)
    else if (mutation.kind === 'delete') await publishDelete(mutation, files)
    else await publishRename(mutation, files)
  }

  /** Returns false if the path holds something else by now. */
  async function undo(operation: RecoveryOperation): Promise<boolean> {
    const { target, source } = filesOf(fs, operation)
    const isUndone = await holdVaultFiles(fs, source ? [source, target] : [target], (held) =>
      compensate(operation, filesOf(held, operation)),
    )
    if (isUndone) await retire(operation, 'compensated')
    return isUndone
  }

  /** Leaves nothing of a change that was not made, or not to its end. */
  async function abort(mutation: PullMutation): Promise<void> {
    const operation = requireOperation(mutation)
    if (operation.phase === 'prepared') await retire(operation, 'aborted')
    else if (!(await undo(operation))) refuse('selective_recovery_review_required')
  }

  const hooks: PullRecoveryHooks = {
    onBeforeLocalPathMutation: prepare,
    onLocalWriteStageClaimed: claimStage,
    onLocalPathMutationAborted: abort,
    publish,
    async onLocalPathMutationApplied(mutation, outcome) {
      const operation = requireOperation(mutation)
      if (!sameFileState(outcome.postimage, desiredPostimageState(mutation)))
        refuse('selective_recovery_postimage_mismatch')
      Object.assign(operation, { phase: 'published', outcome })
    },
    async onLocalPathMutationCommitted(mutation) {
      const operation = requireOperation(mutation)
      if (!(await hasPullOperationCommit(db, mutation.dbPostcondition)))
        refuse('selective_recovery_db_postcondition_missing')
      await retire(operation, 'committed')
    },
  }

  async function assertNoReceipts(runId: string): Promise<void> {
    const left = await db.query('SELECT 1 FROM sync_pull_operation_commits WHERE run_id = ? LIMIT 1', [runId])
    if (left.length > 0) refuse('selective_recovery_commit_cleanup_failed')
  }

  async function completeRun(): Promise<void> {
    const { runId, operations } = requireRun()
    if (Object.values(operations).some(isOpen)) refuse('selective_recovery_operations_incomplete')
    await withCode('selective_recovery_completion_failed', async () => {
      await persistRun('retired')
      await db.run('DELETE FROM sync_pull_operation_commits WHERE run_id = ?', [runId])
      await assertNoReceipts(runId)
    })
    await deletedFiles.removeOld().catch((error) => console.warn('[sync] deleted files could not be removed:', error))
  }

  async function loadRun(runId: string): Promise<RecoveryRunJournal | null> {
    run = await withCode('selective_recovery_load_failed', () => store.load(fingerprint, runId))
    const isForeign = ({ mutation }: RecoveryOperation) => mutation.dbPostcondition.vaultId !== binding.remoteVaultId
    if (run && Object.values(run.operations).some(isForeign)) refuse('selective_recovery_vault_mismatch')
    return run
  }

  /** Finishes a change whose sync state was committed, and undoes any other. */
  async function settle(operation: RecoveryOperation): Promise<boolean> {
    const { mutation } = operation
    if (await hasPullOperationCommit(db, mutation.dbPostcondition)) {
      const { operationId } = mutation
      operation.outcome ??= { operationId, postimage: desiredPostimageState(mutation) }
      await retire(operation, 'committed')
      return true
    }
    return undo(operation)
  }

  async function recover(runId: string): Promise<RecoveryOutcome> {
    const found = await loadRun(runId)
    if (!found) return 'none'
    let needsReview = false
    for (const operation of Object.values(found.operations).filter(isOpen)) {
      let failure: { error?: string } = {}
      const isSettled = await settle(operation).catch((error: unknown) => {
        failure = { error: recoveryErrorName(error) }
        return false
      })
      if (isSettled) continue
      needsReview = true
      await persistOperation(operation, { phase: 'review_required', ...failure })
    }
    if (needsReview) {
      await persistRun('recovery_required')
      return 'review_required'
    }
    await completeRun()
    return 'recovered'
  }

  /** A file that stays under its new name goes on with its blob, else nothing could ever be synced to that name. */
  async function keepIdentity({ oldPath, newPath }: PullRenameMutation): Promise<void> {
    if ((await fs.exists(absolute(oldPath))) || !(await fs.exists(absolute(newPath)))) return
    await moveSyncStateRow(db, {
      oldPath,
      newPath,
      vaultId: binding.remoteVaultId,
      markPendingRename: false,
      alreadyInTransaction: false,
    })
  }

  const finalizeCompletedRun = (runId: string): Promise<void> =>
    withCode('selective_recovery_finalization_failed', async () => {
      const stored = await store.load(fingerprint, runId)
      if (!stored) return
      if (stored.phase !== 'retired') refuse('selective_recovery_run_not_retired')
      await assertNoReceipts(runId)
      await store.remove(fingerprint, runId)
      if (run?.runId === runId) run = null
    })

  const leased =
    <Args extends unknown[], Result>(work: (...args: Args) => Promise<Result>) =>
    (...args: Args): Promise<Result> =>
      sharedBindingLease.withLease(endpoint, getLease?.(), () => work(...args))

  return {
    hooks: Object.fromEntries(
      Object.entries(hooks).map(([name, hook]) => [name, leased(hook as (...args: unknown[]) => Promise<void>)]),
    ) as unknown as PullRecoveryHooks,

    beginRun: leased(
      async (given: { runId: string; startedAt: number; connection?: SyncRunConnection }): Promise<void> => {
        const { runId, startedAt, connection = { kind: 'active' } } = given
        run = await withCode('selective_recovery_begin_load_failed', () => store.load(fingerprint, runId))
        if (run) refuse('selective_recovery_run_exists')
        isMutating = null
        run = {
          version: 1,
          runId,
          bindingFingerprint: fingerprint,
          endpointKind: connection.kind,
          ...(connection.kind === 'provisional' && { setupId: connection.setupId }),
          phase: 'started',
          startedAt,
          updatedAt: startedAt,
          operations: {},
        }
        await persistRun('started')
      },
    ),
    completeRun: leased(completeRun),
    finalizeCompletedRun: leased(finalizeCompletedRun),

    markRecoveryRequired: leased(async (error: unknown): Promise<void> => {
      if (!run || run.phase === 'succeeded' || run.phase === 'retired') return
      for (const operation of Object.values(run.operations).filter(isOpen))
        await persistOperation(operation, { error: recoveryErrorName(error) })
      await persistRun('recovery_required')
    }),

    recover: leased(recover),

    clearOwnedArtifactsForAccount: leased((runId: string) =>
      withCode('selective_recovery_owned_cleanup_failed', async () => {
        const outcome = await recover(runId)
        if (outcome === 'none') return
        if (outcome !== 'recovered') refuse('selective_recovery_owned_cleanup_requires_review')
        await finalizeCompletedRun(runId)
      }),
    ),

    keepWhatIsThere: leased(async (runId: string) => {
      const found = await loadRun(runId)
      if (!found) return { folder: null }
      const folder = absolute(`/.yorv/sync-recovered/${runId}`)
      let hasKept = await fs.exists(folder)
      for (const operation of Object.values(found.operations).filter(isOpen)) {
        const { target, source } = filesOf(fs, operation)
        const isKept = await holdVaultFiles(fs, source ? [source, target] : [target], (held) =>
          keepFiles(filesOf(held, operation), folder),
        )
        hasKept ||= isKept
        if (operation.mutation.kind === 'rename') await keepIdentity(operation.mutation)
        const at = Date.now()
        await persistOperation(operation, {
          phase: 'retired',
          updatedAt: at,
          retirement: { reason: 'compensated', at },
        })
      }
      await completeRun()
      return { folder: hasKept ? folder : null }
    }),
  }
}
