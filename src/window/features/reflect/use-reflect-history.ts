import { useEffect, useState } from 'react'
import {
  dailyNotesByDate,
  dailyNotesController,
  dailyNoteSettings,
  type DailyNoteEntry,
} from '#core/daily-notes/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { followDailyNotes } from '#features/daily-notes/index.ts'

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
    void load()
    const stop = followDailyNotes(load)
    return () => {
      isWanted = false
      stop()
    }
  }, [vaultPath, days])
  return history
}
