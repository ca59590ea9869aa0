import type { ChannelRegistry } from '../channels/index.ts'
import type { CallbackDb, IndexDatabase } from '../database/index.ts'
import type { Indexing } from '../indexing/index.ts'
import type { GetSetting } from '../settings/index.ts'
import type { Windows } from '../shell/windows.ts'
import { type ActionContextOptions, createActionContext } from './action-context.ts'
import { createActionRunner } from './actions.ts'
import { registerCronIpc } from './channels.ts'
import { createScheduler } from './scheduler.ts'

interface Given extends Pick<ActionContextOptions, 'getVaultPath' | 'generateWeeklyDigest' | 'sendNotification'> {
  channels: ChannelRegistry
  windows: Windows
  getSetting: GetSetting
  index: IndexDatabase
  getDb(): CallbackDb
  indexing: Indexing
}

export function createAutomationsSubject(given: Given) {
  const { indexing, windows } = given
  const context = createActionContext({
    ...given,
    query: indexing.longRead,
    indexNoteContent: indexing.indexNoteContent,
  })
  const scheduler = createScheduler({
    ...given,
    executeAction: createActionRunner(context),
    onScheduleExecuted: (scheduleId, status) => windows.sendToMain('cron-schedule-executed', { scheduleId, status }),
  })
  registerCronIpc({ ...given, runNow: scheduler.runNow })
  return {
    start: { automations: scheduler.startCronScheduler },
    stop: { automations: scheduler.stopCronScheduler },
  }
}
