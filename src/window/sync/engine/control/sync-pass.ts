import { toAbsoluteVaultPath } from '#shared/paths/index.ts'
import type { SyncPassResult } from '../passes/results.ts'
import type { FoundationHttpError } from '../protocol/index.ts'
import { cancelWake, currency, enqueue, showStatus, type EngineClient } from './engine-client.ts'
import { failureCode, isShortPause } from './failure-code.ts'
import { foundationSyncStore, type FoundationSyncState } from './foundation-sync-store.ts'
import type { WakeOptions } from './foundation-sync-types.ts'
import { refreshReviewPage } from './review-page.ts'

const WAKE_DELAY = 650
/** Each change of a file delays the planned pass, but never longer than this. */
const LONGEST_WAIT = 60_000
const SETTLE_DELAY = 2000
const FOLLOW_UP_DELAY = 1000
const WAITING_DELAY = 15_000
const LONGEST_BACK_OFF = 60_000
const SUBSCRIPTION_BACK_OFF = 300_000

const HALTING_CODES = new Set(['auth', 'blocked', 'secure_storage_unavailable'])
const SETTLING_CODES = new Set(['unstable-read', 'listing-changed'])

const backOff = (failures: number) => Math.min(LONGEST_BACK_OFF, 2000 * 2 ** Math.min(failures, 5))

/** Plans a pass. Each change of a file delays it, but a mere check for news doesn't. */
export function wake(client: EngineClient, { delay = WAKE_DELAY, invalidate = true, paths }: WakeOptions = {}): void {
  const { lease } = client
  const { state } = foundationSyncStore.getState()
  if (!lease || client.haltCode || state === 'paused') return
  if (invalidate) {
    lease.invalidateObservation(paths)
    if (state === 'synced') showStatus({ state: 'pending' })
  }
  if (client.running) {
    client.again ||= invalidate
    return
  }
  if (client.timer !== undefined && !invalidate) return
  const now = Date.now()
  if (client.timer === undefined) client.plannedSince = now
  cancelWake(client)
  const latest = client.plannedSince + LONGEST_WAIT - now
  client.timer = setTimeout(
    () => {
      client.timer = undefined
      enqueue(client, () => runSyncPass(client, { quiet: !invalidate })).catch(() => {})
    },
    Math.max(0, Math.min(delay, latest), client.notBefore - performance.now()),
  )
}

export function resume(client: EngineClient): void {
  if (!client.lease || client.haltCode) return
  client.failures = 0
  if (!foundationSyncStore.getState().error) client.notBefore = 0
  wake(client, { delay: 0 })
}

/** Shows the current status. With `fresh`, after a complete pass, this also clears an earlier error. */
export async function refreshSyncStatus(
  client: EngineClient,
  { fresh = false, reason }: { fresh?: boolean; reason?: string } = {},
): Promise<void> {
  const { lease } = client
  if (!lease) return
  const isCurrent = currency(client)
  const { mode, conflicts, caughtUp, blockedReason } = await lease.journal.status()
  if (!isCurrent()) return
  const shown = foundationSyncStore.getState()
  const error = reason ?? blockedReason ?? (fresh ? null : shown.error)
  let state: FoundationSyncState = client.hasMore ? 'syncing' : 'pending'
  if (mode === 'paused') state = 'paused'
  else if (error) state = 'error'
  else if (conflicts > 0) state = 'attention'
  else if (caughtUp && (fresh || shown.lastChecked !== null)) state = 'synced'
  showStatus({ state, error, conflicts })
}

async function refreshWorkspace({ surroundings, vaultPath }: EngineClient, result: SyncPassResult): Promise<void> {
  const paths = result.observation?.projected ? undefined : result.appliedPaths
  await surroundings.refresh(
    vaultPath,
    paths?.map((path) => toAbsoluteVaultPath(vaultPath, path)),
  )
  for (const path of result.keptCopies) surroundings.copyKept(toAbsoluteVaultPath(vaultPath, path))
}

function showPending({ hasMore }: EngineClient): void {
  const { conflicts, error } = foundationSyncStore.getState()
  if (conflicts === 0 && !error) showStatus({ state: hasMore ? 'syncing' : 'pending' })
}

async function finishPass(client: EngineClient, result: SyncPassResult, isCurrent: () => boolean): Promise<void> {
  const { observation, blockedReason, waitingFile, transfer } = result
  client.hasMore = result.isFull && !blockedReason
  if (result.applied > 0) {
    const refreshed = refreshWorkspace(client, result)
    // The next pass doesn't wait for this.
    if (client.hasMore) refreshed.catch((error: unknown) => console.warn('[foundation] Refreshing failed', error))
    else await refreshed
  }
  if (!isCurrent()) return
  await refreshSyncStatus(client, { fresh: true, reason: blockedReason ?? waitingFile?.code })
  if (isCurrent()) await refreshReviewPage(client)
  if (!isCurrent()) return
  showStatus({
    lastChecked: Date.now(),
    errorPath: blockedReason ? null : (waitingFile?.path ?? null),
    ...(observation && { skipped: observation.skipped ?? null }),
  })
  client.failures = 0
  if (blockedReason) {
    client.notBefore =
      performance.now() + (blockedReason === 'subscription_required' ? SUBSCRIPTION_BACK_OFF : LONGEST_BACK_OFF)
    client.again = false
    showStatus({ state: 'error', error: blockedReason })
    return
  }
  client.notBefore = 0
  client.waits = result.state === 'waiting' || waitingFile !== undefined
  transfer
    ?.then(() => {
      if (!isCurrent()) return
      cancelWake(client)
      wake(client, { delay: 0, invalidate: false })
    })
    .catch(() => {})
  if (observation?.settling) {
    client.settle = true
    showPending(client)
  } else if (result.state === 'pending' || client.again) {
    client.again = true
    showPending(client)
  } else if (result.state === 'caught_up') {
    client.surroundings.caughtUp(client.vaultPath)
  }
}

/**
 * Throws errors that the user has to know. A pause is no such error, and neither are files that change during the pass.
 */
async function failPass(client: EngineClient, error: unknown): Promise<void> {
  const status = await client.lease?.journal.status().catch(() => null)
  // Sync was paused, or stopped by a new epoch of the service. The status shows this.
  if (status && status.mode !== 'active') {
    client.again = false
    await refreshSyncStatus(client)
    return
  }
  const code = failureCode(error)
  if ((error as Error | null)?.name === 'FoundationObservationError' && SETTLING_CODES.has(code)) {
    client.again = false
    client.settle = true
    if (foundationSyncStore.getState().conflicts === 0) showStatus({ state: 'pending', error: null })
    return
  }
  if (HALTING_CODES.has(code)) {
    client.haltCode = code
    client.again = false
    throw error
  }
  client.again = true
  const { retryAfterMs } = error as Partial<FoundationHttpError>
  if (typeof retryAfterMs === 'number') client.notBefore = performance.now() + retryAfterMs
  // Many notes at once can be more than the service accepts in a minute.
  if (isShortPause(error)) return showPending(client)
  client.failures += 1
  throw error
}

/** Runs a pass. With `quiet`, the status shows the pass only once there is something to do. */
export async function runSyncPass(client: EngineClient, { force = false, quiet = false } = {}): Promise<void> {
  const { lease, generation } = client
  // A lease that has closed itself has shown why. It can't be used again.
  if (!lease || lease.isClosed() || client.haltCode) return
  const isCurrent = currency(client)
  if ((await lease.journal.status()).mode !== 'active' || !isCurrent()) return
  client.running = true
  client.again = false
  client.hasMore = false
  const onSyncing = () => {
    if (isCurrent()) showStatus({ state: 'syncing', error: null })
  }
  try {
    if (!quiet || !(client.waits || foundationSyncStore.getState().state === 'synced')) onSyncing()
    client.waits = false
    const result = await lease.sync(force, onSyncing)
    if (client.generation === generation) await finishPass(client, result, isCurrent)
  } catch (error) {
    if (client.generation !== generation) throw error
    await failPass(client, error)
  } finally {
    client.running = false
    if (client.generation === generation) planNext(client)
  }
}

function planNext(client: EngineClient): void {
  const { hasMore, settle, again, failures, waits } = client
  client.settle = false
  client.again = false
  if (hasMore) wake(client, { delay: 0, invalidate: false })
  else if (settle) wake(client, { delay: SETTLE_DELAY, invalidate: false })
  else if (again) wake(client, { delay: failures === 0 ? FOLLOW_UP_DELAY : backOff(failures), invalidate: false })
  else if (waits) wake(client, { delay: WAITING_DELAY, invalidate: false })
}
