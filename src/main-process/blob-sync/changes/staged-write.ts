import { normalizeSyncPath, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import { pullStagingPath } from '#shared/sync/service/staging-names.ts'
import { adoptNoteFile } from '../../vault/note-texts/index.ts'
import type { PullDbPostcondition, LocalPathState, PullWriteMutation, VaultMutationContext } from '../run/types.ts'
import { holdVaultFiles } from './hold-vault-files.ts'
import { makeChange, pullOperationId, readLocalPathState, sameFileState } from './local-mutations.ts'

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
  const staging = toAbsoluteVaultPath(vaultDir, mutation.stagingPath)
  const target = toAbsoluteVaultPath(vaultDir, path)

  const isWritten = await makeChange(context, mutation, async () => {
    await fs.writeFileBytesNoReplace(staging, content)
    await context.onLocalWriteStageClaimed(mutation)
    return holdVaultFiles(fs, [target], async (held) => {
      if (!sameFileState(await readLocalPathState(held, vaultDir, path), mutation.expected)) return false
      context.markSyncWrite?.(target, mutation.desiredPostimageHash)
      await context.publish(mutation, held)
      // Another program may have written to the file since. That is a change like any other, and the next one to sync.
      if (!(await held.exists(target)) || (await held.exists(staging)))
        throw new Error('A pulled file postimage changed before it could be committed.')
      adoptNoteFile(target)
      return true
    })
  })
  return isWritten ? mutation : null
}
