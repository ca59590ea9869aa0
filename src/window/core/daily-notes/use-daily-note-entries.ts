import { useCallback, useEffect, useState } from 'react'
import { createNewestOnly } from '../lib/newest-only.ts'
import { dailyNoteSettings } from '../notes/daily-note-settings.ts'
import { settingsStore } from '../settings/settings-store.ts'
import { appStore } from '../workspace/app-store.ts'
import { dailyNotesController } from './daily-notes-controller.ts'
import type { DailyNoteEntry } from './list-daily-notes.ts'

/**
 * The daily notes of the open vault, newest first, and read again when it or their settings change; null until they are
 * there. `name` tells in the log who has asked.
 */
export function useDailyNoteEntries(name: string) {
  const [entries, setEntries] = useState<readonly DailyNoteEntry[] | null>(null)
  const [newest] = useState(createNewestOnly)
  const vaultPath = appStore((state) => state.vaultPath)
  settingsStore((state) => state.getSetting('dailyNotes.folder'))
  settingsStore((state) => state.getSetting('dailyNotes.dateFormat'))
  const { folder, dateFormat } = dailyNoteSettings()

  const reload = useCallback(async () => {
    const isWanted = newest()
    const { success, entries: listed, error } = await dailyNotesController.index()
    if (!success) console.error(`[${name}] Failed to load entries:`, error)
    // What is shown already stays when the folder can't be read for once.
    if (isWanted()) setEntries((last) => (success ? listed : (last ?? [])))
  }, [name, newest])

  useEffect(() => {
    if (vaultPath) void reload()
    return () => void newest()
  }, [reload, vaultPath, folder, dateFormat, newest])
  return { entries, reload }
}
