import { findAppBridge } from '#core/runtime/index.ts'
import { vaultFileEvents } from '#core/vault/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { foundationSync } from './foundation-sync.ts'

const TICK_MS = 15_000

const isAttended = () => document.visibilityState === 'visible' && navigator.onLine

/** Binds the engine to the account and the open folder whenever one of them changes, or the folder was gone. */
function followBinding(): (() => void)[] {
  let last: unknown[] = []
  const bind = () => {
    const { session, workerUrl } = syncSessionStore.getState()
    const { vaultPath } = appStore.getState()
    const next = [session, workerUrl, vaultPath]
    if (next.every((value, index) => value === last[index])) return
    last = next
    foundationSync.bind(session, workerUrl, vaultPath).catch(() => {
      // The store shows it.
    })
  }
  bind()
  const stop = findAppBridge()?.onVaultReturned?.(({ vaultPath }) => {
    if (vaultPath !== appStore.getState().vaultPath) return
    last = []
    bind()
  })
  return [syncSessionStore.subscribe(bind), appStore.subscribe(bind), () => stop?.()]
}

function followFiles(): (() => void)[] {
  const changed = (...paths: string[]) => foundationSync.wake({ paths })
  return [
    vaultFileEvents.onFileAdded(({ path }) => changed(path)),
    vaultFileEvents.onFileChanged(({ path }) => changed(path)),
    vaultFileEvents.onFileDeleted(({ path }) => changed(path)),
    vaultFileEvents.onFileRenamed(({ oldPath, newPath }) => changed(oldPath, newPath)),
  ]
}

/** Gives the engine its subject, and starts its runs. */
export function followFoundationSyncTriggers(): () => void {
  const listening = new AbortController()
  const { signal } = listening
  const resume = () => {
    if (isAttended()) foundationSync.resume()
  }
  addEventListener('foundation-sync-request', () => foundationSync.wake(), { signal })
  addEventListener('foundation-sync-resume', () => foundationSync.resume(), { signal })
  addEventListener('online', resume, { signal })
  addEventListener('focus', resume, { signal })
  document.addEventListener('visibilitychange', resume, { signal })
  const tick = setInterval(() => {
    if (isAttended()) foundationSync.wake({ invalidate: false })
  }, TICK_MS)
  const stops = [...followBinding(), ...followFiles()]
  return () => {
    listening.abort()
    clearInterval(tick)
    for (const stop of stops) stop()
  }
}
