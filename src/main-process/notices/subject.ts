import type { Indexing } from '../indexing/index.ts'
import { createNotices, type NoticeDependencies } from './task-notifications.ts'

interface Given extends Omit<NoticeDependencies, 'query' | 'preferences'> {
  index: NoticeDependencies['preferences']
  indexing: Indexing
}

export function createNoticesSubject(given: Given) {
  const notices = createNotices({ ...given, preferences: given.index, query: given.indexing.longRead })
  return {
    sendDesktopNotification: notices.sendDesktopNotification,
    start: { 'task notifications': notices.startTaskNotifications },
    stop: { 'task notifications': notices.stopTaskNotifications },
  }
}
