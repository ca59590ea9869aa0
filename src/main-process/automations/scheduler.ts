import { nonEmptyStringSchema, parseIpcInput } from '../channels/index.ts'
import type { Context } from '../start/context.ts'
import type { ActionContext } from './action-context.ts'
import { cronScheduleCreateSchema, cronScheduleUpdateSchema } from './input-schemas.ts'

const NOT_AVAILABLE = 'Automations are not available in this version.'

/**
 * Stands where the scheduler of automations will: it runs nothing, lists what earlier versions have stored, and says
 * so when asked for more.
 */
export function createScheduler() {
  return {
    setActionContext(_context: ActionContext): void {},
    startCronScheduler(): void {},
    stopCronScheduler(): void {},
  }
}

export function registerCronIpc({ channels, index }: Pick<Context, 'channels' | 'index'>): void {
  const refuse = () => {
    throw new Error(NOT_AVAILABLE)
  }
  channels.handle('cron-get-schedules', () => index.getAllCronSchedules())
  channels.handle('cron-get-schedule', (_page, id) => index.getCronSchedule(String(id)))
  channels.handle('cron-get-execution-log', (_page, id, limit) => index.getCronExecutionLog(String(id), limit))
  channels.handle('cron-create-schedule', (_page, schedule) => {
    parseIpcInput(cronScheduleCreateSchema, schedule, 'cron-create-schedule')
    return refuse()
  })
  channels.handle('cron-update-schedule', (_page, id, changes) => {
    parseIpcInput(nonEmptyStringSchema, id, 'cron-update-schedule')
    parseIpcInput(cronScheduleUpdateSchema, changes, 'cron-update-schedule')
    return refuse()
  })
  channels.handle('cron-toggle-schedule', refuse)
  channels.handle('cron-delete-schedule', refuse)
  channels.handle('cron-run-now', () => ({ success: false, error: NOT_AVAILABLE }))
  channels.handle('cron-validate-expression', () => ({ valid: false, error: NOT_AVAILABLE }))
}
