export { createNotices } from './task-notifications.ts'
export { createNoticesSubject } from './subject.ts'
