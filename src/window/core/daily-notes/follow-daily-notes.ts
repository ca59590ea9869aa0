import { throttledReload } from '../lib/throttled-reload.ts'
import { findAppBridge } from '../runtime/index.ts'
import { dailyNoteDateOf } from './daily-note-days.ts'

/** Calls after the texts of daily notes have been written, a few times a second at most; returns what ends it. */
export function followDailyNotes(load: () => unknown): () => void {
  const reload = throttledReload(load, { every: 300 })
  const stop = findAppBridge()?.onNoteWritten?.(({ path }) => {
    if (dailyNoteDateOf(path)) reload.request()
  })
  return () => {
    reload.cancel()
    stop?.()
  }
}
