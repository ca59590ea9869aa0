import type { Indexing } from '../indexing/index.ts'
import { createNotices, type NoticeDependencies } from './task-notifications.ts'

interface Given extends Omit<NoticeDependencies, 'query'> {
  indexing: Indexing
}

export function createNoticesSubject(given: Given) {
  const notices = createNotices({ ...given, query: given.indexing.longRead })
  return {
    sendDesktopNotification: notices.sendDesktopNotification,
    start: { 'task notifications': notices.startTaskNotifications },
    stop: { 'task notifications': notices.stopTaskNotifications },
  }
}
