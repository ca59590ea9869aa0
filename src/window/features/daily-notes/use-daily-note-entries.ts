import { useEffect, useState } from 'react'
import { dailyNotesByDate, dailyNotesController, type DailyNoteEntry } from '#core/daily-notes/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { followDailyNotes } from './follow-daily-notes.ts'

/**
 * The daily notes of the open vault, newest first, read again when one comes or goes, and with `followsTexts` also when
 * one is written; null until they are there. `name` identifies the caller in the log.
 */
export function useDailyNoteEntries(name: string, followsTexts = false): readonly DailyNoteEntry[] | null {
  const [loaded, setLoaded] = useState<{ vaultPath: string; entries: readonly DailyNoteEntry[] } | null>(null)
  const vaultPath = appStore((state) => state.vaultPath)
  const days = appStore(dailyNotesByDate)
  settingsStore(dailyNotesByDate)
  useEffect(() => {
    if (!vaultPath) return
    let isWanted = true
    async function load() {
      const { success, entries, error } = await dailyNotesController.index(vaultPath)
      if (!isWanted) return
      if (!success) console.error(`[${name}] Failed to load entries:`, error)
      // What is shown already stays when the folder can't be read for once.
      setLoaded((last) => (success || last?.vaultPath !== vaultPath ? { vaultPath: vaultPath!, entries } : last))
    }
    void load()
    const stop = followsTexts ? followDailyNotes(load) : undefined
    return () => {
      isWanted = false
      stop?.()
    }
  }, [name, followsTexts, vaultPath, days])
  return loaded?.vaultPath === vaultPath ? loaded.entries : null
}
