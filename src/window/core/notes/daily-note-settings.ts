import { dailyNotesFolderName, DEFAULT_DAILY_NOTE_FORMAT } from '#shared/paths/index.ts'
import { settingsStore } from '../settings/settings-store.ts'
import type { DailyNoteSettings } from './open-daily-note-service.ts'

/** An empty setting stands for its default, and the folder has no slashes around it. */
export function dailyNoteSettings(): DailyNoteSettings {
  const { getSetting } = settingsStore.getState()
  return {
    folder: dailyNotesFolderName(getSetting('dailyNotes.folder')),
    dateFormat: getSetting('dailyNotes.dateFormat') || DEFAULT_DAILY_NOTE_FORMAT,
    templateFile: getSetting('dailyNotes.templateFile') || '',
  }
}
