export { createNotices, type Notices } from './task-notifications.ts'
export { createNoticesSubject } from './subject.ts'
