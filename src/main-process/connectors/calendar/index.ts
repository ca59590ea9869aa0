export { createCalendar, type Calendar } from './calendar.ts'
export { createDemoCalendar } from './demo-calendar.ts'
export { groupEventsByDay, isEventOnDay, listDaysInRange, type EventsOfDay } from './event-days.ts'
