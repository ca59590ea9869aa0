import { dailyNoteDateOf } from '#core/daily-notes/index.ts'
import { throttledReload } from '#core/lib/index.ts'
import { onNoteChanged } from '#core/open-files/index.ts'

/**
 * Calls after the texts of daily notes have been written, by any program, a few times a second at most; returns what
 * ends it.
 */
export function followDailyNotes(load: () => unknown): () => void {
  const reload = throttledReload(load, { every: 300 })
  const stop = onNoteChanged(({ path }) => {
    if (dailyNoteDateOf(path)) reload.request()
  })
  return () => {
    reload.cancel()
    stop()
  }
}
