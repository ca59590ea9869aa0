import { TransportError, type AtomicUploadReceipt, type SyncServiceClient } from '#shared/sync/service/index.ts'
import { atomicHandleOf } from './atomic-upload.ts'
import { isSha256 } from './preflight-digests.ts'
import { usesAtomicUpload } from './preflight-summary.ts'
import { InitialSyncPreconditionError, revalidateSetupReview, type SetupRunInput } from './setup-review.ts'
import type { ConnectionSetupStore } from './setup-store.ts'
import type { ConnectionSetupRecord, PreflightPlan } from './types.ts'

const RENEWAL_MS = 60_000

export interface FencedSyncOptions<Result> {
  setups: ConnectionSetupStore
  setupId: string
  input: SetupRunInput
  /** The plan is missing when an upload that was begun before decides what happens. */
  execute(approvedPlan?: PreflightPlan): Promise<Result>
}

/** What the service says of an upload that an earlier attempt began; `null` when it knows none. */
export async function askAtomicOutcome(
  { atomicInitialUpload, preflight }: ConnectionSetupRecord,
  input: SetupRunInput,
) {
  if (!atomicInitialUpload || !usesAtomicUpload(preflight)) return null
  try {
    return await input.transport.getAtomicInitialUploadStatus(atomicHandleOf(atomicInitialUpload), input.signal)
  } catch (error) {
    if (error instanceof TransportError && error.code === 'not_found') return null
    throw error
  }
}

/** Renews the fence at intervals until it is stopped, which throws when a renewal has failed. */
function keepRenewing(transport: SyncServiceClient) {
  let renewal: Promise<void> | null = null
  let failure: { error: unknown } | null = null
  const timer = setInterval(() => {
    renewal ??= transport
      .renewFirstConnectExecution()
      .then(
        () => {},
        (error: unknown) => void (failure ??= { error }),
      )
      .finally(() => (renewal = null))
  }, RENEWAL_MS)
  return {
    async stop(): Promise<void> {
      clearInterval(timer)
      await renewal
    },
    assertRenewed(): void {
      if (failure) throw failure.error
    },
  }
}

/** Begins the fence, under the identity that the setup keeps: other devices can't write to the cloud vault now. */
async function beginFence(
  { setups, setupId, input }: Pick<FencedSyncOptions<unknown>, 'setups' | 'setupId' | 'input'>,
  { preflight }: ConnectionSetupRecord,
  approved: { manifestCursor: number; manifestSnapshotDigest: string; remoteDigest: string },
  receipt: AtomicUploadReceipt | null,
): Promise<void> {
  if (!isSha256(approved.manifestSnapshotDigest)) throw new Error('Worker manifest snapshot evidence is unavailable')
  const identity = await setups.prepareFirstConnectExecution(setupId)
  const isApproved =
    identity.expectedManifestCursor === approved.manifestCursor &&
    identity.expectedManifestSnapshotDigest === approved.manifestSnapshotDigest
  if (!receipt && !isApproved)
    throw new Error('Persisted first-connect execution identity no longer matches the approved review')
  const cursor = receipt?.finalManifestCursor ?? approved.manifestCursor
  const digest = receipt?.finalManifestSnapshotDigest ?? approved.manifestSnapshotDigest
  const isMerge = preflight.risk === 'merge_safe' || preflight.risk === 'merge_keep_both'
  const lease = await input.transport.beginFirstConnectExecution(
    cursor,
    digest,
    isMerge ? approved.remoteDigest : '',
    input.signal,
    identity.token,
  )
  const isOurs =
    lease.token === identity.token &&
    lease.approvedManifestCursor === cursor &&
    lease.approvedManifestSnapshotDigest === digest
  if (!isOurs) throw new Error('Worker first-connect execution identity does not match the durable setup')
}

/** A fence that an earlier attempt left would keep out the setup that replaces this one, until it expires. */
async function releaseLeftFence(transport: SyncServiceClient, { firstConnectExecution }: ConnectionSetupRecord) {
  if (!firstConnectExecution) return
  const { token, expectedManifestCursor, expectedManifestSnapshotDigest } = firstConnectExecution
  await transport.beginFirstConnectExecution(
    expectedManifestCursor,
    expectedManifestSnapshotDigest,
    '',
    undefined,
    token,
  )
  await transport.finishFirstConnectExecution()
}

/** Runs the first sync of a connection while both sides are as the user approved them, and without other writers. */
export async function runFencedInitialSync<Result>(options: FencedSyncOptions<Result>): Promise<Result> {
  const { setups, setupId, input, execute } = options
  const { transport, signal } = input
  let setup: ConnectionSetupRecord | null = null
  let isFenced = false
  let renewals: ReturnType<typeof keepRenewing> | null = null
  try {
    const stored = await setups.load()
    if (stored?.id !== setupId) throw new Error('connection setup changed before recovery could be prepared')
    setup = stored

    const outcome = await askAtomicOutcome(setup, input)
    const plan = outcome ? undefined : await revalidateSetupReview(setups, setupId, input)
    // An upload that has no other side to wait for brings an identity of its own.
    if (setup.preflight.risk !== 'upload_only') {
      const receipt = outcome?.state === 'committed' ? (outcome.receipt as AtomicUploadReceipt) : null
      await beginFence(options, setup, plan ?? setup.preflight, receipt)
      isFenced = true
      await transport.renewFirstConnectExecution(signal)
    }
    // Something may have changed just before the fence stood.
    if (plan) await revalidateSetupReview(setups, setupId, input)

    if (isFenced) renewals = keepRenewing(transport)
    const result = await execute(plan)
    await renewals?.stop()
    renewals?.assertRenewed()
    if (isFenced) {
      isFenced = false
      await transport.finishFirstConnectExecution()
    }
    return result
  } catch (error) {
    if (setup && error instanceof InitialSyncPreconditionError && !isFenced)
      await releaseLeftFence(transport, setup).catch(() => {})
    throw error
  } finally {
    await renewals?.stop()
    if (isFenced) await transport.finishFirstConnectExecution().catch(() => {})
  }
}
