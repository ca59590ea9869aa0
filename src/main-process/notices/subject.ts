import type { Context } from '../start/context.ts'
import { createNotices } from './task-notifications.ts'

interface Given extends Pick<
  Context,
  'desktop' | 'windows' | 'indexing' | 'getSetting' | 'getVaultPath' | 'translate'
> {
  checkWeeklyDigest(): Promise<void>
}

export function createNoticesSubject(given: Given) {
  const notices = createNotices({ ...given, query: given.indexing.longRead })
  return {
    sendDesktopNotification: notices.sendDesktopNotification,
    start: { 'task notifications': () => void notices.startTaskNotifications() },
    stop: { 'task notifications': notices.stopTaskNotifications },
  }
}
