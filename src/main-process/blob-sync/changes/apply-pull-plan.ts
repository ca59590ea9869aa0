import type { FileApi } from '#shared/files/index.ts'
import { isProtectionManifestPath, otherFormPath, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import { decodeSyncText } from '#shared/sync/file-metadata.ts'
import { movedIntoProtection } from '#shared/sync/moved-into-protection.ts'
import { isBeingChanged } from '../../vault/files/index.ts'
import { saveNoteEditors } from '../../vault/note-texts/index.ts'
import { deleteSyncStateRow, type SyncStateRow, upsertSyncStateRow } from '../ground/index.ts'
import type {
  ApplyPullPlan,
  LocalFileChange,
  PlannedDeletion,
  PlannedDownload,
  PlannedStateUpsert,
  PullDeleteMutation,
  PullMutation,
  PullPlan,
  VaultMutationContext,
} from '../run/types.ts'
import { filesNeedingKeys } from './folder-keys.ts'
import { holdVaultFiles } from './hold-vault-files.ts'
import {
  DELETED_WRITE_MARKER,
  makeChange,
  orRequireRecovery,
  pullOperationId,
  quarantinePath,
  readLocalPathState,
  recordPullOperationCommit,
  sameFileState,
  skipRefused,
  SyncPullRecoveryRequiredError,
} from './local-mutations.ts'
import { stagePulledWrite } from './staged-write.ts'

/** Changes whose sync state is committed at once. Until then a crash undoes them. */
const CHANGES_AT_ONCE = 200
/** The disk confirms several of them at a time. */
const FILES_AT_ONCE = 16
const READS_AT_ONCE = 32

const inGroups = <Item>(items: readonly Item[], size: number): Item[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, index) => items.slice(index * size, (index + 1) * size))

/** Fails only when none of them is at work any more: recovery may follow. */
async function allOf<Item, Result>(items: readonly Item[], work: (item: Item) => Promise<Result>): Promise<Result[]> {
  const outcomes = await Promise.allSettled(items.map(work))
  return outcomes.map((outcome) => {
    if (outcome.status === 'rejected') throw outcome.reason
    return outcome.value
  })
}

/**
 * Writes the planned downloads, carries out the planned deletions and commits the plan's sync state; the renames are
 * done by then. Leaves in the plan what it has applied. A file that has changed since the plan was made stays as it is,
 * for a later run.
 */
export const applyPullPlan: ApplyPullPlan = async (
  context,
  plan,
  { scannedPaths, hasPublished, plannedRenames },
): Promise<LocalFileChange[]> => {
  const { fs, vaultDir, signal } = context
  const upserts = new Map(plan.stateUpserts.map((upsert) => [upsert.state.file_path, upsert]))
  const renamed = new Set(plan.renamed.map(({ newPath }) => newPath))
  const deletions = new Set(plan.localDeletionPlans.map(({ logicalPath }) => logicalPath))
  const changes: LocalFileChange[] = []
  let needsRecovery = hasPublished

  function checkCanceled(): void {
    if (!signal?.aborted) return
    if (!needsRecovery) throw signal.reason ?? new Error('sync canceled')
    throw new SyncPullRecoveryRequiredError(
      'Sync was canceled after a pulled filesystem mutation and requires recovery before another run.',
      { cause: signal.reason },
    )
  }

  /** Applies the items one by one, and commits them in groups. Returns those that were applied. */
  async function applyAll<Item>(
    items: readonly Item[],
    apply: (item: Item) => Promise<PullMutation | null>,
  ): Promise<Item[]> {
    const applied: Item[] = []
    for (const group of inGroups(items, CHANGES_AT_ONCE)) {
      const mutations: PullMutation[] = []
      for (const items of inGroups(group, FILES_AT_ONCE)) {
        checkCanceled()
        for (const [index, mutation] of (await allOf(items, apply)).entries()) {
          if (!mutation) continue
          needsRecovery = true
          mutations.push(mutation)
          applied.push(items[index]!)
        }
      }
      await commitMutations(context, mutations, upserts)
    }
    return applied
  }

  // A file that moved here comes later: two rows of one blob would look like another move.
  const goneRows = plan.stateDeletes
    .map(({ path }) => path)
    .filter((path) => !deletions.has(path) && !upserts.has(path))
  await settleRows(context, plan, goneRows, async (path) => {
    if ((await readLocalPathState(fs, vaultDir, path)).exists) return null
    return (scope) => deleteSyncStateRow(scope, path, context.vaultId)
  })

  const downloaded = await applyAll(plan.downloaded, async (download) => {
    const { path } = download
    const renamedFrom = plannedRenames.get(path)
    const mutation =
      renamedFrom === undefined || renamed.has(path)
        ? await applyDownload(context, download, upserts.get(path)).catch(skipRefused)
        : null
    if (!mutation) {
      quarantinePath(plan, path)
      if (renamedFrom !== undefined) quarantinePath(plan, renamedFrom)
    }
    return mutation
  })
  for (const { path } of downloaded)
    changes.push({ path, action: scannedPaths.has(path) ? 'changed' : 'added', source: 'download' })

  const failed = new Set(plan.failed.map(({ path }) => path))
  const movedAway = movedIntoProtection(deletions, failed)
  const deleteFile = async (deletion: PlannedDeletion) => {
    const { logicalPath: path } = deletion
    // The next run sees it again, with the protected form that has not come.
    const isEarly = failed.has(otherFormPath(path)) || movedAway.has(path)
    const mutation = isEarly ? null : await applyDeletion(context, deletion).catch(skipRefused)
    if (!mutation) quarantinePath(plan, path)
    return mutation
  }
  const areKeys = ({ logicalPath }: PlannedDeletion) => isProtectionManifestPath(logicalPath)
  const deleted = await applyAll(
    plan.localDeletionPlans.filter((deletion) => !areKeys(deletion)),
    deleteFile,
  )
  const deletedKeys = await applyAll(plan.localDeletionPlans.filter(areKeys), async (deletion) =>
    (await keepNeededKeys(context, plan, deletion)) ? null : deleteFile(deletion),
  )
  deleted.push(...deletedKeys)
  for (const { logicalPath } of deleted) changes.push({ path: logicalPath, action: 'deleted', source: 'remote_delete' })

  const written = new Set(downloaded.map(({ path }) => path))
  const restRows = [...upserts.keys()].filter((path) => !written.has(path))
  await settleRows(context, plan, restRows, async (path) => {
    const upsert = upserts.get(path)!
    // What was typed into a renamed file since is an ordinary change.
    const isProven = renamed.has(path)
    const isAsPlanned = async () => (await readLocalPathState(fs, vaultDir, path)).hash === upsert.state.local_hash
    if (!isProven && !(await isAsPlanned())) return null
    const row = await completeRow(upsert)
    return (scope) => upsertSyncStateRow(scope, row)
  })

  plan.downloaded = downloaded
  plan.localDeletionPlans = deleted
  plan.locallyDeleted = deleted.map(({ logicalPath }) => logicalPath)
  return changes
}

const completeRow = async ({ state, ancestor }: PlannedStateUpsert): Promise<SyncStateRow> => ({
  ...state,
  ancestor_content: ancestor && decodeSyncText(await ancestor.read()),
})

const NOT_COMMITTED = 'Pulled filesystem changes were applied but sync state could not be committed.'

/** Whatever the files hold by now: the changes were proven, and all that came later is the user's. */
async function commitMutations(
  { db, vaultId, onLocalPathMutationCommitted }: VaultMutationContext,
  mutations: readonly PullMutation[],
  upserts: ReadonlyMap<string, PlannedStateUpsert>,
): Promise<void> {
  if (mutations.length === 0) return
  await orRequireRecovery(NOT_COMMITTED, async () => {
    const rows = new Map<string, SyncStateRow>()
    for (const { kind, dbPostcondition } of mutations)
      if (kind === 'write') rows.set(dbPostcondition.path, await completeRow(upserts.get(dbPostcondition.path)!))
    await db.transaction(async (scope) => {
      for (const mutation of mutations) {
        const { path } = mutation.dbPostcondition
        const row = rows.get(path)
        if (row) await upsertSyncStateRow(scope, row)
        else await deleteSyncStateRow(scope, path, vaultId)
        await recordPullOperationCommit(scope, mutation)
      }
    })
  })
  for (const group of inGroups(mutations, FILES_AT_ONCE)) {
    await allOf(group, (mutation) =>
      orRequireRecovery(
        `A ${mutation.kind} pull operation committed but its recovery journal could not be retired.`,
        () => onLocalPathMutationCommitted(mutation),
      ),
    )
  }
}

type RowChange = (scope: Parameters<typeof deleteSyncStateRow>[0]) => Promise<void>

/** Commits the rows of files that the run did not touch. Without a change, the file is not as the plan has it. */
async function settleRows(
  { db }: VaultMutationContext,
  plan: PullPlan,
  paths: readonly string[],
  settle: (path: string) => Promise<RowChange | null>,
): Promise<void> {
  const quarantined = new Set(plan.quarantinedPaths)
  const open = paths.filter((path) => !quarantined.has(path))
  for (const group of inGroups(open, READS_AT_ONCE)) {
    await orRequireRecovery(NOT_COMMITTED, async () => {
      const rows = await Promise.all(
        group.map(async (path) => ({ path, change: await settle(path).catch(skipRefused) })),
      )
      for (const { path, change } of rows) if (!change) quarantinePath(plan, path, 'local_postimage_changed')
      await db.transaction(async (scope) => {
        for (const { change } of rows) await change?.(scope)
      })
    })
  }
}

async function applyDownload(
  context: VaultMutationContext,
  { path, content, version, blobId, expectedLocal, desiredPostimageHash }: PlannedDownload,
  upsert: PlannedStateUpsert | undefined,
): Promise<PullMutation | null> {
  if (expectedLocal.exists) await saveNoteEditors(toAbsoluteVaultPath(context.vaultDir, path))
  if (!sameFileState(await readLocalPathState(context.fs, context.vaultDir, path, context.signal), expectedLocal))
    return null
  if (!upsert) throw new SyncPullRecoveryRequiredError('A pulled write is missing its DB recovery postcondition.')
  const { state } = upsert
  return stagePulledWrite(context, {
    path,
    content: await content.read(),
    expected: expectedLocal,
    desiredPostimageHash,
    remoteBlobId: blobId,
    remoteVersion: version,
    dbEffect: {
      kind: 'state_upsert',
      path,
      vaultId: context.vaultId,
      localHash: state.local_hash,
      blobId: state.blob_id,
      remoteVersion: state.remote_version,
      syncStatus: state.sync_status,
    },
  })
}

/** Returns whether locked files still need the keys. The push then sends the keys as a new file. */
async function keepNeededKeys(
  { db, fs, vaultDir, vaultId }: VaultMutationContext,
  plan: PullPlan,
  { logicalPath: path, expectedLocalExists }: PlannedDeletion,
): Promise<boolean> {
  const locked = expectedLocalExists ? await filesNeedingKeys(fs, vaultDir, path) : []
  if (locked.length === 0) return false
  // The user may still be asked whether these files are to be deleted, too.
  if (locked.some((file) => plan.quarantinedPaths.includes(file))) quarantinePath(plan, path)
  else await db.transaction((scope) => deleteSyncStateRow(scope, path, vaultId))
  return true
}

async function applyDeletion(
  context: VaultMutationContext,
  { logicalPath: path, expectedLocalExists, expectedLocalHash, remoteBlobId, remoteVersion }: PlannedDeletion,
): Promise<PullMutation | null> {
  const { fs, vaultDir, vaultId, runId, signal } = context
  const expected = { exists: expectedLocalExists, hash: expectedLocalHash }
  const target = toAbsoluteVaultPath(vaultDir, path)
  if (expected.exists) await saveNoteEditors(target)
  const isAsPlanned = async (files: FileApi) =>
    !isBeingChanged(target) && sameFileState(await readLocalPathState(files, vaultDir, path, signal), expected)
  if (!(await isAsPlanned(fs))) return null
  const identity = { kind: 'delete' as const, path, expected, remoteBlobId, remoteVersion }
  const operationId = pullOperationId(identity)
  const mutation: PullDeleteMutation = {
    ...identity,
    operationId,
    dbPostcondition: { kind: 'state_delete', path, vaultId, runId, operationId },
  }
  const isDeleted = await makeChange(context, mutation, () =>
    holdVaultFiles(fs, [target], async (held) => {
      if (!(await isAsPlanned(held))) return false
      context.markSyncWrite?.(target, DELETED_WRITE_MARKER)
      await context.publish(mutation, held)
      return true
    }),
  )
  return isDeleted ? mutation : null
}
