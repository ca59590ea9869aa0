import type { Context } from '../start/context.ts'
import { type ActionContextOptions, createActionContext } from './action-context.ts'
import { createActionRunner } from './actions.ts'
import { registerCronIpc } from './channels.ts'
import { createScheduler } from './scheduler.ts'

type Given = Pick<Context, 'channels' | 'index' | 'indexing' | 'getSetting' | 'getVaultPath' | 'getDb' | 'windows'> &
  Pick<ActionContextOptions, 'generateWeeklyDigest' | 'sendNotification'>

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
