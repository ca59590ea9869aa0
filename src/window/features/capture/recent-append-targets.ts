/** The program deletes this entry when it ends, if the user doesn't want recent files to be stored. */
const KEY = 'yorv-qc-recent-append-targets'
const RECENT_APPEND_TARGETS_LIMIT = 5

export type RecentTargetsStorage = Pick<Storage, 'getItem' | 'setItem'>

/** The notes that were last appended to, the newest first. */
export const recentAppendTargets = {
  load(storage: RecentTargetsStorage): string[] {
    try {
      const stored: unknown = JSON.parse(storage.getItem(KEY) ?? '[]')
      return Array.isArray(stored) ? stored.filter((path) => typeof path === 'string') : []
    } catch (error) {
      console.warn('[recentTargets] failed to load recent targets', error)
      return []
    }
  },
  save(storage: RecentTargetsStorage, path: string): void {
    try {
      const others = recentAppendTargets.load(storage).filter((other) => other !== path)
      storage.setItem(KEY, JSON.stringify([path, ...others].slice(0, RECENT_APPEND_TARGETS_LIMIT)))
    } catch (error) {
      console.warn('[recentTargets] failed to save recent target', error)
    }
  },
}
