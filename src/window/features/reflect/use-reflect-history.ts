import { useEffect, useState } from 'react'
import {
  dailyNoteDateOf,
  dailyNotesByDate,
  dailyNotesController,
  dailyNoteSettings,
  type DailyNoteEntry,
} from '#core/daily-notes/index.ts'
import { throttledReload } from '#core/lib/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { appStore } from '#core/workspace/index.ts'

interface ReflectHistory {
  /** Daily notes with a mood, newest first. */
  moods: readonly DailyNoteEntry[]
  reflections: readonly DailyNoteEntry[]
  /** Grows with each time that they are read. */
  version: number
}

const orNone = (entries: Promise<DailyNoteEntry[]>) => entries.catch(() => [])

/** Read again whenever a daily note is written, comes or goes. */
export function useReflectHistory(vaultPath: string | null): ReflectHistory {
  const [history, setHistory] = useState<ReflectHistory>({ moods: [], reflections: [], version: 0 })
  const days = appStore(dailyNotesByDate)
  useEffect(() => {
    if (!vaultPath) return
    let isWanted = true
    async function load() {
      const settings = dailyNoteSettings()
      const [moods, reflections] = await Promise.all([
        orNone(dailyNotesController.fetchMoodHistory(vaultPath, settings)),
        orNone(dailyNotesController.fetchReflectionHistory(vaultPath, settings)),
      ])
      if (isWanted) setHistory(({ version }) => ({ moods, reflections, version: version + 1 }))
    }
    const reload = throttledReload(load, { every: 300 })
    void load()
    const stop = findAppBridge()?.onNoteWritten?.(({ path }) => {
      if (dailyNoteDateOf(path)) reload.request()
    })
    return () => {
      isWanted = false
      reload.cancel()
      stop?.()
    }
  }, [vaultPath, days])
  return history
}
