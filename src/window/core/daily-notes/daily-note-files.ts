import type { DailyNoteSettings } from '../notes/open-daily-note-service.ts'
import type { DailyNoteList } from './list-daily-notes.ts'

/** What moods and reflections need of the daily notes. */
export interface DailyNoteFiles {
  /** Returns all daily notes, or those of one day. */
  index(vaultPath: string | null, settings: DailyNoteSettings, onlyDate?: string): Promise<DailyNoteList>
  /**
   * Changes the note of a day, and makes it when it is missing. Null when it could not be changed. What is typed into a
   * field is taken back there.
   */
  changeDay(
    day: string,
    vaultPath: string | null,
    settings: DailyNoteSettings,
    change: (text: string) => string,
    isTyped?: boolean,
  ): Promise<string | null>
}
