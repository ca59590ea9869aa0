import { settingsStore } from '#core/settings/index.ts'

const RECENT = ['yorv-recent-append-targets', 'yorv-qc-recent-append-targets']

interface HistoryCleanerOptions {
  storage?: Pick<Storage, 'removeItem'>
  shouldClearHistory?(): boolean
  target?: Pick<Window, 'addEventListener' | 'removeEventListener'>
}

/** Forgets where texts were last added, when the user wants nothing remembered. */
function createHistoryCleaner(options: HistoryCleanerOptions = {}) {
  const { shouldClearHistory = () => settingsStore.getState().getSetting('privacy.clearHistoryOnExit') } = options
  const target = options.target ?? (typeof window === 'undefined' ? undefined : window)

  function clearRecentHistory(): void {
    try {
      const storage = options.storage ?? localStorage
      for (const key of RECENT) storage.removeItem(key)
    } catch {
      // What can't be reached can't have been kept.
    }
  }
  const clear = () => shouldClearHistory() && clearRecentHistory()
  return {
    clearRecentHistory,
    installClearHistoryOnExit(): () => void {
      target?.addEventListener('beforeunload', clear)
      return () => target?.removeEventListener('beforeunload', clear)
    },
  }
}

export const recentHistoryCleaner = createHistoryCleaner()
