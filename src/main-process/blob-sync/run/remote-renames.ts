import type { FileApi } from '#shared/files/index.ts'
import { toAbsoluteVaultPath } from '#shared/paths/index.ts'
import { isBeingChanged } from '../../vault/files/index.ts'
import { saveNoteEditors } from '../../vault/note-texts/index.ts'
import {
  DELETED_WRITE_MARKER,
  holdVaultFiles,
  makeChange,
  orRequireRecovery,
  pullOperationId,
  quarantinePath,
  readLocalPathState,
  recordPullOperationCommit,
  sameFileState,
  skipRefused,
  SyncPullRecoveryRequiredError,
} from '../changes/index.ts'
import { deleteSyncStateRow, getSyncStateRow, moveSyncStateRow, remoteRenameApplies } from '../ground/index.ts'
import { throwIfCanceled } from './failure-code.ts'
import { removeEmptyFolderTree } from './remove-empty-folder-tree.ts'
import type { LocalFileChange, PlannedRename, PullPlan, PullRenameMutation, VaultMutationContext } from './types.ts'

const parentOf = (path: string) => path.slice(0, path.lastIndexOf('/'))

/**
 * Renames the files that other devices have moved. Leaves in the plan the renames that it has carried out, and in
 * `scannedPaths` the paths as they are now.
 */
export async function applyRemoteRenames(
  context: VaultMutationContext,
  plan: PullPlan,
  scannedPaths: Set<string>,
): Promise<LocalFileChange[]> {
  const applied: PlannedRename[] = []
  for (const rename of plan.renamed) {
    if (applied.length === 0) throwIfCanceled(context.signal)
    else if (context.signal?.aborted) {
      throw new SyncPullRecoveryRequiredError(
        'Sync was canceled after a pulled filesystem mutation and requires recovery before another run.',
        { cause: context.signal.reason },
      )
    }
    const isApplied = await applyRename(context, plan, rename).catch(skipRefused)
    if (isApplied === null) leaveOut(plan, rename)
    if (!isApplied) continue
    applied.push(rename)
    scannedPaths.delete(rename.oldPath)
    scannedPaths.add(rename.newPath)
  }
  plan.renamed = applied

  const folders = new Map(
    applied.flatMap(({ folderRename }) => (folderRename ? [[folderRename.groupId, folderRename]] : [])),
  )
  const emptied = new Set<string>()
  for (const { groupId, oldRoot } of folders.values())
    if (await removeEmptyFolderTree(context.fs, toAbsoluteVaultPath(context.vaultDir, oldRoot))) emptied.add(groupId)

  return applied.map(({ oldPath, newPath, folderRename }) => ({
    path: newPath,
    oldPath,
    action: 'renamed',
    source: 'remote_move',
    ...(folderRename &&
      emptied.has(folderRename.groupId) && {
        folderMove: { oldPath: folderRename.oldRoot, newPath: folderRename.newRoot },
      }),
  }))
}

function leaveOut(plan: PullPlan, { oldPath, newPath }: PlannedRename, code?: string): false {
  quarantinePath(plan, oldPath, code)
  quarantinePath(plan, newPath, code)
  return false
}

async function applyRename(context: VaultMutationContext, plan: PullPlan, rename: PlannedRename): Promise<boolean> {
  const { db, fs, vaultDir, vaultId, runId, signal } = context
  const { oldPath, newPath, blobId, expectedSource, expectedTarget, desiredPostimageHash, remoteVersion } = rename
  const source = toAbsoluteVaultPath(vaultDir, oldPath)
  const target = toAbsoluteVaultPath(vaultDir, newPath)

  const refuse = (code?: string) => leaveOut(plan, rename, code)
  /** Names that differ in case alone may be one file. */
  async function look(files: FileApi) {
    const [from, to] = await Promise.all(
      [oldPath, newPath].map((path) => readLocalPathState(files, vaultDir, path, signal)),
    )
    const isSameFile = from!.exists && to!.exists && ((await files.isSameFile?.(source, target)) ?? false)
    const isExpected =
      !isBeingChanged(source) &&
      sameFileState(from!, expectedSource) &&
      (isSameFile || sameFileState(to!, expectedTarget))
    return { isExpected, isTaken: to!.exists && !isSameFile, to: to! }
  }

  // What is still being typed belongs into the file before it moves.
  await saveNoteEditors(source)
  const before = await look(fs)
  if (!before.isExpected) return refuse()
  if (before.isTaken) return refuse('rename_target_conflict')
  const row = await getSyncStateRow(db, oldPath, vaultId)
  if (row?.blob_id !== blobId) return refuse('rename_state_missing')
  // The file of this name was moved, too, and is missing here: its new row follows with its content.
  const occupant = await getSyncStateRow(db, newPath, vaultId)
  const isReplaced = occupant !== null && occupant.blob_id !== blobId
  const follows = () => plan.stateUpserts.some(({ state }) => state.blob_id === occupant!.blob_id)
  if (isReplaced && (plan.quarantinedPaths.includes(newPath) || !follows())) return refuse('rename_target_conflict')

  const operationId = pullOperationId({ ...rename, kind: 'rename', remoteBlobId: blobId, expectedTarget: before.to })
  const mutation: PullRenameMutation = {
    kind: 'rename',
    operationId,
    oldPath,
    newPath,
    expectedSource,
    expectedTarget: before.to,
    desiredPostimageHash,
    remoteBlobId: blobId,
    remoteVersion,
    dbPostcondition: {
      kind: 'state_upsert',
      path: newPath,
      vaultId,
      localHash: row.local_hash,
      blobId,
      remoteVersion: row.remote_version,
      syncStatus: row.sync_status,
      runId,
      operationId,
    },
  }
  let intentId: string
  const isPublished = await makeChange(context, mutation, async () => {
    await fs.mkdir(parentOf(target))
    return holdVaultFiles(fs, [source, target], async (held) => {
      const now = await look(held)
      if (!now.isExpected || now.isTaken) return false
      const intent = await remoteRenameApplies.prepare(db, vaultId, {
        oldPath,
        newPath,
        blobId,
        folderRename: rename.folderRename,
        expectedSourceExists: expectedSource.exists,
        expectedSourceHash: expectedSource.hash,
        expectedTargetExists: before.to.exists,
        expectedTargetHash: before.to.hash,
        desiredPostimageHash,
        remoteVersion,
      })
      intentId = intent.id
      context.markSyncWrite?.(source, DELETED_WRITE_MARKER)
      await context.publish(mutation, held)
      if (!sameFileState(await readLocalPathState(held, vaultDir, newPath), expectedSource))
        throw new Error('A remote rename postimage changed before it could be committed.')
      return true
    })
  })
  if (!isPublished) return refuse()
  await orRequireRecovery('A remote rename was published but its sync identity could not be committed.', () =>
    db.transaction(async (scope) => {
      if (isReplaced) await deleteSyncStateRow(scope, newPath, vaultId)
      const hasMoved = await moveSyncStateRow(scope, {
        oldPath,
        newPath,
        vaultId,
        markPendingRename: false,
        alreadyInTransaction: true,
      })
      if (!hasMoved) throw new Error('Remote rename sync identity was not available to migrate.')
      await recordPullOperationCommit(scope, mutation)
      await remoteRenameApplies.remove(scope, vaultId, [intentId])
    }),
  )
  await orRequireRecovery('A rename pull operation committed but its recovery journal could not be retired.', () =>
    context.onLocalPathMutationCommitted(mutation),
  )
  return true
}
