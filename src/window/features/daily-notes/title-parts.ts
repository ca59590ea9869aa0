export { DailyNoteCalendar } from './daily-note-calendar.tsx'
export { AfterTitle, BeforeTitle } from './daily-note-nav.tsx'
