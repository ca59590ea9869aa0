import type { FileApi } from '#shared/files/index.ts'
import { normalizeSyncPath, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import type { Scope } from '../../database/types.ts'
import { contentHash } from '../ground/index.ts'
import type {
  LocalPathState,
  PullDeleteMutation,
  PullMutation,
  PullPlan,
  PullRenameMutation,
  PullWriteMutation,
  VaultMutationContext,
} from '../run/types.ts'

/** The mark of a file that sync is about to remove, in place of its hash. */
export const DELETED_WRITE_MARKER = '__deleted__'

/** The vault or its sync state may be half changed: nothing goes on before recovery has looked at it. */
export class SyncPullRecoveryRequiredError extends Error {
  override readonly name = 'SyncPullRecoveryRequiredError'
  readonly code = 'recovery_required'
}

/** Runs a step of a change that was already recorded. If the step fails, recovery has to check the file. */
export async function orRequireRecovery<Result>(message: string, step: () => Promise<Result>): Promise<Result> {
  try {
    return await step()
  } catch (error) {
    if (error instanceof SyncPullRecoveryRequiredError) throw error
    throw new SyncPullRecoveryRequiredError(message, { cause: error })
  }
}

export const ABSENT: LocalPathState = { exists: false, hash: null }

export const desiredPostimageState = (mutation: PullMutation): LocalPathState =>
  mutation.kind === 'delete' ? ABSENT : { exists: true, hash: mutation.desiredPostimageHash }

/**
 * Records a change of a file, and makes it. If it is not made, or fails, nothing of it is left. Only if that can't be
 * ensured, recovery is required.
 */
export async function makeChange(
  {
    onBeforeLocalPathMutation,
    onLocalPathMutationApplied,
    onLocalPathMutationAborted,
  }: Omit<VaultMutationContext, 'db'>,
  mutation: PullMutation,
  change: () => Promise<boolean>,
): Promise<boolean> {
  const { kind, operationId } = mutation
  await orRequireRecovery(`Could not prepare recovery for a ${kind} pull operation.`, () =>
    onBeforeLocalPathMutation(mutation),
  )
  let isMade = false
  try {
    isMade = await change()
  } finally {
    if (!isMade)
      await orRequireRecovery(`A ${kind} pull operation may be partially applied and requires recovery.`, () =>
        onLocalPathMutationAborted(mutation),
      )
  }
  if (isMade)
    await orRequireRecovery(`A ${kind} pull operation was applied but its recovery result was not saved.`, () =>
      onLocalPathMutationApplied(mutation, { operationId, postimage: desiredPostimageState(mutation) }),
    )
  return isMade
}

/** What the disk refuses waits for a later run, and must not keep all other files from being synced. */
export function skipRefused(error: unknown): null {
  if (error instanceof SyncPullRecoveryRequiredError) throw error
  console.warn('[sync] a file could not be changed:', error)
  return null
}

export const sameFileState = (a: LocalPathState, b: LocalPathState): boolean =>
  a.exists === b.exists && a.hash === b.hash

export async function readLocalPathState(
  fs: FileApi,
  vaultDir: string,
  path: string,
  signal?: AbortSignal,
): Promise<LocalPathState> {
  signal?.throwIfAborted()
  const absolute = toAbsoluteVaultPath(vaultDir, path)
  if (!(await fs.exists(absolute))) return { exists: false, hash: null }
  let bytes: Uint8Array
  try {
    bytes = await fs.readFileBytes(absolute)
  } catch (error) {
    throw new Error(`Cannot verify local preimage for ${path}`, { cause: error })
  }
  signal?.throwIfAborted()
  return { exists: true, hash: contentHash(bytes) }
}

type Unidentified<Mutation> = Omit<Mutation, 'operationId' | 'dbPostcondition' | 'stagingPath'>

/** The same change, planned again, has the same identity. */
export function pullOperationId(
  mutation: Unidentified<PullWriteMutation> | Unidentified<PullDeleteMutation> | Unidentified<PullRenameMutation>,
): string {
  const { kind, remoteBlobId, remoteVersion } = mutation
  let identity: unknown[]
  if (kind === 'rename') {
    const { oldPath, newPath, expectedSource, expectedTarget, desiredPostimageHash } = mutation
    const hashes = [expectedSource.hash, expectedTarget.hash, desiredPostimageHash]
    identity = [kind, normalizeSyncPath(oldPath), normalizeSyncPath(newPath), remoteBlobId, remoteVersion, ...hashes]
  } else {
    identity = [kind, normalizeSyncPath(mutation.path), remoteBlobId, remoteVersion, mutation.expected.hash]
    if (kind === 'write') identity.push(mutation.desiredPostimageHash)
  }
  return contentHash(Buffer.from(JSON.stringify(identity)))
}

/** Proves that the sync state of a change was committed; written in the same transaction. */
export async function recordPullOperationCommit(
  transaction: Scope,
  { operationId, dbPostcondition }: PullMutation,
): Promise<void> {
  if (dbPostcondition.operationId !== operationId) throw new Error('Sync pull operation receipt identity mismatch.')
  await transaction.run(
    `INSERT OR IGNORE INTO sync_pull_operation_commits (run_id, operation_id, vault_id, committed_at)
     VALUES (?, ?, ?, ?)`,
    [dbPostcondition.runId, operationId, dbPostcondition.vaultId, Date.now()],
  )
}

/** The rest of the run leaves the path alone, and the next one reads the cloud's changes again. */
export function quarantinePath(plan: PullPlan, path: string, code = 'local_preimage_changed'): void {
  const syncPath = normalizeSyncPath(path)
  if (!plan.failed.some((failure) => failure.path === syncPath && failure.code === code))
    plan.failed.push({ path: syncPath, code })
  if (!plan.quarantinedPaths.includes(syncPath)) plan.quarantinedPaths.push(syncPath)
}
