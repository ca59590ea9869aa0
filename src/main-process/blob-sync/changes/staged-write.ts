import { normalizeSyncPath, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import { pullStagingPath } from '#shared/sync/service/staging-names.ts'
import { adoptNoteFile } from '../../vault/note-texts/index.ts'
import type { PullDbPostcondition, LocalPathState, PullWriteMutation, VaultMutationContext } from '../run/types.ts'
import { holdVaultFiles } from './hold-vault-files.ts'
import {
  orRequireRecovery,
  pullOperationId,
  readLocalPathState,
  sameFileState,
  SyncPullRecoveryRequiredError,
} from './local-mutations.ts'

export interface StagedWriteRequest {
  path: string
  content: Uint8Array
  expected: LocalPathState
  desiredPostimageHash: string
  remoteBlobId: string
  remoteVersion: number
  /** The row that follows the write. */
  dbEffect: Omit<Extract<PullDbPostcondition, { kind: 'state_upsert' }>, 'runId' | 'operationId'>
}

/**
 * Writes a file of the vault in steps that recovery can undo. Null when the file is not as expected: it stays as it is.
 * A caller that compares with an editor's file has the editor save it before.
 */
export async function stagePulledWrite(
  context: Omit<VaultMutationContext, 'db'>,
  { content, dbEffect, ...change }: StagedWriteRequest,
): Promise<PullWriteMutation | null> {
  const { fs, vaultDir, runId, signal } = context
  signal?.throwIfAborted()
  const path = normalizeSyncPath(change.path)
  const operationId = pullOperationId({ ...change, kind: 'write', path })
  const mutation: PullWriteMutation = {
    kind: 'write',
    operationId,
    path,
    stagingPath: pullStagingPath(path, operationId),
    expected: change.expected,
    desiredPostimageHash: change.desiredPostimageHash,
    remoteBlobId: change.remoteBlobId,
    remoteVersion: change.remoteVersion,
    dbPostcondition: { ...dbEffect, runId, operationId },
  }
  const desired: LocalPathState = { exists: true, hash: mutation.desiredPostimageHash }
  const staging = toAbsoluteVaultPath(vaultDir, mutation.stagingPath)
  const target = toAbsoluteVaultPath(vaultDir, path)

  await orRequireRecovery('Could not prepare recovery for a write pull operation.', () =>
    context.onBeforeLocalPathMutation(mutation),
  )
  await orRequireRecovery('A write pull operation may be partially applied and requires recovery.', () =>
    fs.writeFileBytesNoReplace(staging, content),
  )
  if (!sameFileState(await readLocalPathState(fs, vaultDir, mutation.stagingPath), desired))
    throw new SyncPullRecoveryRequiredError('A staged pull write could not be verified before publication.')
  await orRequireRecovery('A pull write stage was created but its ownership proof could not be saved.', () =>
    context.onLocalWriteStageClaimed(mutation),
  )

  const isPublished = await holdVaultFiles(fs, [target], async (held) => {
    if (!sameFileState(await readLocalPathState(held, vaultDir, path), mutation.expected)) return false
    context.markSyncWrite?.(target, mutation.desiredPostimageHash)
    await orRequireRecovery('A write pull operation may be partially applied and requires recovery.', () =>
      context.publish(mutation, held),
    )
    // Another program may have written to the file since. That is a change like any other, and the next one to sync.
    if (!(await held.exists(target)) || (await held.exists(staging)))
      throw new SyncPullRecoveryRequiredError('A pulled file postimage changed before it could be committed.')
    adoptNoteFile(target)
    return true
  })
  if (!isPublished) {
    await dropStage(context, mutation, staging, desired)
    return null
  }
  await orRequireRecovery('A write pull operation was applied but its recovery result was not saved.', () =>
    context.onLocalPathMutationApplied(mutation, { operationId, postimage: desired }),
  )
  return mutation
}

async function dropStage(
  { fs, vaultDir, onLocalPathMutationAborted }: Omit<VaultMutationContext, 'db'>,
  mutation: PullWriteMutation,
  staging: string,
  desired: LocalPathState,
): Promise<void> {
  await orRequireRecovery(
    'A pull write was skipped after a local race but its staging file could not be removed.',
    async () => {
      const staged = await readLocalPathState(fs, vaultDir, mutation.stagingPath)
      if (staged.exists) {
        if (!sameFileState(staged, desired))
          throw new Error('A pull write lost ownership of its staging path during race cleanup.')
        await fs.deleteFile(staging)
      }
      if (await fs.exists(staging)) throw new Error('A pull write staging path was repopulated during race cleanup.')
    },
  )
  await orRequireRecovery(
    'A prepared write pull operation could not be retired after its final safety check stopped publication.',
    () => onLocalPathMutationAborted(mutation),
  )
}
