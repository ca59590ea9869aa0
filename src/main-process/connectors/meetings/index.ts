export { createCalendarFiles, type CalendarFiles } from './calendar-files.ts'
export { calendarSnapshotBlock, calendarSnapshotSource } from './calendar-snapshot.ts'
export { createMeetingNotes } from './create-meeting-notes.ts'
export { calendarEventsCache } from './events-cache.ts'
