import { findAppBridge } from '#core/runtime/index.ts'
import { refreshBus } from '#core/vault/index.ts'
import { ROOT_UNAVAILABLE } from '#shared/sync/binding/index.ts'
import { reviewCase, reviewNext, review, reviewPrevious, reviewVersion, resolve } from './conflict-center.ts'
import { bind, connect, disconnect, loadCatalogue, pause, preview, reviewPrepared } from './connection.ts'
import { createEngineClient, enqueue, type EngineClient, type EngineSurroundings } from './engine-client.ts'
import { foundationSyncStore } from './foundation-sync-store.ts'
import type { FoundationSync } from './foundation-sync-types.ts'
import { refreshSyncStatus, resume, runSyncPass, wake } from './sync-pass.ts'
import { foundationSyncTelemetry } from './telemetry.ts'
import { tellOfKeptCopy } from './tell-of-kept-copy.ts'

/** Whether the connected folder has to be opened again: that failed, or the folder was gone for a while. */
function isFolderLost({ runtime, lease }: EngineClient): boolean {
  const { binding, prepared } = foundationSyncStore.getState()
  return !runtime || (lease ? lease.isClosed() : binding !== null && !prepared)
}

const PASSING_ERRORS = new Set<string | null>(['local_storage_full', ROOT_UNAVAILABLE])

/** Whether the folder is worth opening again by itself: it was gone for a while, or the disk was full. */
const mayReopen = (client: EngineClient) =>
  !client.haltCode &&
  (client.lease?.isClosed() || (isFolderLost(client) && PASSING_ERRORS.has(foundationSyncStore.getState().error)))

/** Opens the folder if this is needed for an action of the user. Returns null if it is open already. */
function reopen(client: EngineClient): Promise<void> | null {
  const { lastBind } = client
  client.haltCode = null
  if (!lastBind?.session || !isFolderLost(client)) return null
  return bind(client, lastBind.session, lastBind.serverOrigin, lastBind.vaultPath)
}

const syncNow = (client: EngineClient): Promise<void> =>
  reopen(client) ?? enqueue(client, () => runSyncPass(client, { force: true }))

const retry = (client: EngineClient): Promise<void> => reopen(client) ?? retryFailed(client)

async function retryFailed(client: EngineClient): Promise<void> {
  await enqueue(client, async () => {
    const { lease } = client
    if (!lease) {
      if (client.runtime && !foundationSyncStore.getState().binding) await loadCatalogue(client)
      return
    }
    if ((await lease.journal.status()).mode !== 'active') return refreshSyncStatus(client)
    await lease.journal.retryRecoverableRejections(await lease.journal.beginRun())
    client.notBefore = 0
    await runSyncPass(client, { force: true })
  })
}

export function createFoundationSync(surroundings: EngineSurroundings): FoundationSync {
  const client = createEngineClient(surroundings)
  return {
    bind: (session, serverOrigin, vaultPath) => bind(client, session, serverOrigin, vaultPath),
    refreshVaults() {
      const { error } = foundationSyncStore.getState()
      return enqueue(client, () => loadCatalogue(client, error))
    },
    preview: (target) => preview(client, target),
    reviewPrepared: () => reviewPrepared(client),
    connect: () => connect(client),
    wake: (options) => wake(client, options),
    resume() {
      if (mayReopen(client)) reopen(client)?.catch(() => {})
      else resume(client)
    },
    syncNow: () => syncNow(client),
    retry: () => retry(client),
    pause: (paused) => pause(client, paused),
    disconnect: () => disconnect(client),
    review: () => review(client),
    reviewNext: () => reviewNext(client),
    reviewPrevious: () => reviewPrevious(client),
    reviewCase: (caseId) => reviewCase(client, caseId),
    reviewVersion: (view, versionId) => reviewVersion(client, view, versionId),
    resolve: (view, choice) => resolve(client, view, choice),
  }
}

foundationSyncStore.subscribe((status, previous) => foundationSyncTelemetry.observe(status, previous))

export const foundationSync = createFoundationSync({
  openRuntime: async () => {
    const { openFoundationRuntime } = await import('../runtime/index.ts')
    return openFoundationRuntime()
  },
  refresh: (vaultPath, paths) => refreshBus.refresh(vaultPath, paths),
  copyKept: tellOfKeptCopy,
  caughtUp: () => {
    findAppBridge()
      ?.syncBackUpVault?.()
      .catch((error: unknown) => console.warn('[foundation] The weekly backup was not made', error))
  },
})
