export { createWatcherSubject } from './subject.ts'
export type { SyncWriteMarks } from './sync-write-marks.ts'
