import { finishBeforeLeaving, untilFinished } from '#core/lib/finish-before-leaving.ts'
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
    async saveNow(): Promise<void> {
      clearTimeout(timer)
      timer = undefined
      try {
        await finishBeforeLeaving(workspaceSessionWriter.save(preferences, store.getState()))
      } catch (error) {
        console.warn('[sessionAutosave] save failed:', error)
      }
    },
    /** Doesn't wait for the timer. */
    async savePending(): Promise<void> {
      if (timer !== undefined) await scheduler.saveNow()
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
    const { path, wait } = (event as CustomEvent<SaveRequest>).detail
    // Last of all, since the name that is being typed may still move a note.
    if (path === undefined) wait(untilFinished().then(savePending))
  }
  const startAutosave = () => {
    addEventListener(SAVE_EVENT, saveBeforeLeaving)
    return start()
  }
  return { saveNow, scheduleSave, startAutosave, stopAutosave: stop }
}

export const workspaceSessionAutosave = createWorkspaceSessionAutosave()
