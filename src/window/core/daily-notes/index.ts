export { dailyNoteDateOf, type DailyNoteNeighbor, type DailyNoteNeighbors } from './daily-note-days.ts'
export { dailyNotePathOf, dailyNotesByDate, protectedDailyNotes } from './daily-note-map.ts'
export { dailyNoteSettings } from '../notes/daily-note-settings.ts'
export { dailyNotesController } from './daily-notes-controller.ts'

export { dailyStreakCounter } from './daily-streak.ts'

export { PREVIEW_LENGTH, type DailyNoteEntry } from './list-daily-notes.ts'
export { MOOD_LABELS, writeMood, type MoodRecord } from './moods.ts'
