import { appStore, hasSessionChanged, workspaceSessionWriter } from '#core/workspace/index.ts'
import { persistPreference } from '#core/runtime/index.ts'
import { type VaultPreferencesAccessor } from '#core/vault/index.ts'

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
      workspaceSessionWriter
        .save(preferences, store.getState())
        .catch((error: unknown) => console.warn('[sessionAutosave] save failed:', error))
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
      remove?.()
      remove = undefined
    },
  }
  return scheduler
}

/** The scheduler over the window's own store and preferences. */
function createWorkspaceSessionAutosave(options: Partial<SessionSaveOptions> = {}) {
  const preferences = { set: persistPreference }
  const { start, stop, saveNow, scheduleSave } = createSessionSaveScheduler({
    store: appStore,
    preferences,
    ...options,
  })
  return { saveNow, scheduleSave, startAutosave: start, stopAutosave: stop }
}

export const workspaceSessionAutosave = createWorkspaceSessionAutosave()
