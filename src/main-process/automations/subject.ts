import type { Context } from '../start/context.ts'
import { type ActionContextOptions, createActionContext } from './action-context.ts'
import { createScheduler, registerCronIpc } from './scheduler.ts'

type Given = Pick<Context, 'channels' | 'index' | 'indexing' | 'getSetting' | 'getVaultPath'> &
  Pick<ActionContextOptions, 'generateWeeklyDigest' | 'sendNotification'>

export function createAutomationsSubject(given: Given) {
  const { channels, index, indexing } = given
  const scheduler = createScheduler()
  scheduler.setActionContext(
    createActionContext({ ...given, query: indexing.longRead, indexNoteContent: indexing.indexNoteContent }),
  )
  registerCronIpc({ channels, index })
  return {
    start: { automations: scheduler.startCronScheduler },
    stop: { automations: scheduler.stopCronScheduler },
  }
}
