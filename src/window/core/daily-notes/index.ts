export { dailyNoteDateOf, type DailyNoteNeighbor, type DailyNoteNeighbors } from './daily-note-days.ts'
export {
  dailyNoteDateMap,
  dailyNotePathOf,
  dailyNotesByDate,
  type DailyNoteDateMap,
  type DailyNotePlace,
} from './daily-note-map.ts'
export { dailyNoteSettings } from '../notes/daily-note-settings.ts'
export {
  createDailyNotesController,
  dailyNotesController,
  type DailyNotesController,
} from './daily-notes-controller.ts'
export { getDailyNotesPort, type DailyNotesPort } from './daily-notes-port.ts'
export { dailyStreakCounter } from './daily-streak.ts'
export { dailyNoteDateLabel } from './list-daily-notes.ts'
export type { DailyNoteEntry, DailyNoteList } from './list-daily-notes.ts'
export { followDailyNotes } from './follow-daily-notes.ts'
export { MOOD_COLORS, MOOD_LABELS, type MoodRecord } from './moods.ts'
export { useDailyNoteEntries } from './use-daily-note-entries.ts'
export { REFLECTIONS_HEADING, type Reflection } from './reflections.ts'
