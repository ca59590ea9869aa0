const LIFETIME = 30_000

export type SyncWriteMarks = ReturnType<typeof createSyncWriteMarks>

/** Files that sync has just written itself, so that the watcher does not take them for changes of the user. */
export function createSyncWriteMarks() {
  const marks = new Map<string, { hash: string; ts: number }>()
  const keyOf = (path: string) => path.replaceAll('\\', '/')

  setInterval(() => {
    const oldest = performance.now() - LIFETIME
    for (const [path, { ts }] of marks) if (ts < oldest) marks.delete(path)
  }, LIFETIME).unref()

  return {
    markSyncWrite: (path: string, hash: string) => void marks.set(keyOf(path), { hash, ts: performance.now() }),
    /** A mark with another hash is spent: the file has changed since. */
    checkAndClearSyncWrite(path: string, hash: string): boolean {
      const mark = marks.get(keyOf(path))
      if (!mark) return false
      if (mark.hash === hash) return true
      marks.delete(keyOf(path))
      return false
    },
    /** Whether sync wrote this file lately; without a mark nobody needs its hash. */
    hasSyncWriteMark: (path: string) => marks.has(keyOf(path)),
  }
}
