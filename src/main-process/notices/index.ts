export { planTaskReminders, type PlannedReminder } from './plan-task-reminders.ts'
export { createNotices, type Notices } from './task-notifications.ts'
export { createNoticesSubject } from './subject.ts'
