import { hasPassed } from '#shared/paths/index.ts'
import type { SyncRunTrigger } from '#shared/sync/service/index.ts'

export type SchedulerState = 'idle' | 'debouncing' | 'syncing' | 'cooldown'
type Executor = (signal: AbortSignal, source: SyncRunTrigger) => Promise<unknown>

/** How long an automatic sync waits after what asked for it, so that a burst of changes leads to one. */
const AUTO_SYNC_DEBOUNCE_MS: Partial<Record<SyncRunTrigger, number>> = {
  'file-change': 2000,
  'push-mutation': 2000,
  'ws-ping': 500,
  manual: 0,
  'window-focus': 0,
  'app-resume': 0,
  startup: 0,
}
const AUTO_SYNC_COOLDOWN_MS = 5000
/** A return to the window soon after a sync asks for no other. */
const WINDOW_FOCUS_STALE_MS = 60_000

/** Listeners of one event; one that throws stops no other. */
function createListeners<Value>() {
  const all = new Set<(value: Value) => void>()
  return {
    clear: () => all.clear(),
    add(listener: (value: Value) => void) {
      all.add(listener)
      return () => void all.delete(listener)
    },
    tell(value: Value) {
      for (const listener of all) {
        try {
          listener(value)
        } catch (error) {
          console.error('[sync] a listener of the scheduler failed:', error)
        }
      }
    },
  }
}

/** Decides when the blob engine syncs by itself: one sync at a time, and at most one more waits for its end. */
export function createSyncScheduler() {
  const stateListeners = createListeners<SchedulerState>()
  const queueListeners = createListeners<SyncRunTrigger>()
  let state: SchedulerState = 'idle'
  let timer: ReturnType<typeof setTimeout> | undefined
  /** A sync that was requested during another one or directly after it. */
  let queued: SyncRunTrigger | null = null
  let lastEnd = 0
  let running: AbortController | null = null
  let executor: Executor | null = null

  function go(next: SchedulerState) {
    state = next
    stateListeners.tell(next)
  }

  function debounce(source: SyncRunTrigger) {
    clearTimeout(timer)
    go('debouncing')
    const delay = AUTO_SYNC_DEBOUNCE_MS[source]
    if (delay === 0) void run(source)
    else timer = setTimeout(run, delay, source)
  }

  async function run(source: SyncRunTrigger) {
    running = new AbortController()
    go('syncing')
    try {
      await executor!(running.signal, source)
    } catch {
      // The executor reports its failures; here it has ended.
    }
    running = null
    lastEnd = Date.now()
    if (!startQueued()) {
      go('cooldown')
      timer = setTimeout(() => startQueued() || go('idle'), AUTO_SYNC_COOLDOWN_MS)
    }
  }

  function startQueued(): boolean {
    if (!queued) return false
    const source = queued
    queued = null
    debounce(source)
    return true
  }

  return {
    getState: () => state,
    onStateChange: stateListeners.add,
    onWorkQueued: queueListeners.add,
    setExecutor: (next: Executor) => void (executor = next),

    trigger(source: SyncRunTrigger): void {
      if (!executor) return
      if (source === 'window-focus' && !hasPassed(WINDOW_FOCUS_STALE_MS, lastEnd)) return
      if (state === 'idle' || state === 'debouncing') return debounce(source)
      queued = source
      queueListeners.tell(source)
    },

    /** A sync that runs goes on. */
    cancelPending(): void {
      queued = null
      clearTimeout(timer)
      if (state !== 'syncing') go('idle')
    },

    abort: () => running?.abort(),
    dispose(): void {
      running?.abort()
      clearTimeout(timer)
      stateListeners.clear()
      queueListeners.clear()
    },
  }
}

export type SyncScheduler = ReturnType<typeof createSyncScheduler>
