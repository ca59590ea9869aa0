import { finishBeforeLeaving } from '#core/lib/finish-before-leaving.ts'
import { appStore, hasSessionChanged, workspaceSessionWriter } from '#core/workspace/index.ts'
import { persistPreference } from '#core/runtime/index.ts'
import { type VaultPreferencesAccessor } from '#core/vault/index.ts'
import { SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'

interface SessionSaveOptions {
  store: Pick<typeof appStore, 'getState' | 'subscribe'>
  preferences: Pick<VaultPreferencesAccessor, 'set'>
  debounceMs?: number
}

/** Writes down the open tabs shortly after they have changed. */
export function createSessionSaveScheduler({ store, preferences, debounceMs = 100 }: SessionSaveOptions) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let remove: (() => void) | undefined

  const scheduler = {
    saveNow(): void {
      clearTimeout(timer)
      timer = undefined
      finishBeforeLeaving(workspaceSessionWriter.save(preferences, store.getState())).catch((error: unknown) =>
        console.warn('[sessionAutosave] save failed:', error),
      )
    },
    /** Doesn't wait for the timer. */
    savePending(): void {
      if (timer !== undefined) scheduler.saveNow()
    },
    scheduleSave(): void {
      clearTimeout(timer)
      timer = setTimeout(scheduler.saveNow, debounceMs)
    },
    start(): () => void {
      remove ??= store.subscribe((state, before) => {
        if (hasSessionChanged(state, before)) scheduler.scheduleSave()
      })
      return remove
    },
    stop(): void {
      clearTimeout(timer)
      timer = undefined
      remove?.()
      remove = undefined
    },
  }
  return scheduler
}

/** The scheduler over the window's own store and preferences. */
function createWorkspaceSessionAutosave(options: Partial<SessionSaveOptions> = {}) {
  const preferences = { set: persistPreference }
  const { start, stop, saveNow, savePending, scheduleSave } = createSessionSaveScheduler({
    store: appStore,
    preferences,
    ...options,
  })
  const saveBeforeLeaving = (event: Event) => {
    if ((event as CustomEvent<SaveRequest>).detail.path === undefined) savePending()
  }
  const startAutosave = () => {
    // Captures the event, so that the page waits for this save too.
    addEventListener(SAVE_EVENT, saveBeforeLeaving, true)
    return start()
  }
  return { saveNow, scheduleSave, startAutosave, stopAutosave: stop }
}

export const workspaceSessionAutosave = createWorkspaceSessionAutosave()
