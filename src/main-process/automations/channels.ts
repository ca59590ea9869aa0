import { type ChannelRegistry, nonEmptyStringSchema, parseIpcInput } from '../channels/index.ts'
import type { CallbackDb } from '../database/index.ts'
import { validateCron } from './cron-expression.ts'
import { cronScheduleCreateSchema, cronScheduleUpdateSchema } from './input-schemas.ts'
import type { createScheduler } from './scheduler.ts'
import { createScheduleStore } from './schedules.ts'

interface Given {
  channels: ChannelRegistry
  getDb(): CallbackDb
  runNow: ReturnType<typeof createScheduler>['runNow']
}

/** Whatever goes wrong here reaches the page as a failed call. */
export function registerCronIpc({ channels, getDb, runNow }: Given): void {
  const schedules = createScheduleStore(getDb)

  channels.handle('cron-get-schedules', schedules.allSchedules)
  channels.handle('cron-get-schedule', (_page, id) => schedules.findSchedule(id))
  channels.handle('cron-get-execution-log', (_page, id, limit) => schedules.executionLogForSchedule(id, limit))
  channels.handle('cron-create-schedule', (_page, schedule) =>
    schedules.createSchedule(parseIpcInput(cronScheduleCreateSchema, schedule, 'cron-create-schedule')),
  )
  channels.handle('cron-update-schedule', (_page, id, changes) =>
    schedules.updateSchedule(
      parseIpcInput(nonEmptyStringSchema, id, 'cron-update-schedule'),
      parseIpcInput(cronScheduleUpdateSchema, changes, 'cron-update-schedule'),
    ),
  )
  channels.handle('cron-toggle-schedule', (_page, id, enabled) => schedules.toggleSchedule(id, enabled))
  channels.handle('cron-delete-schedule', (_page, id) => schedules.deleteSchedule(id))
  channels.handle('cron-run-now', async (_page, id) => {
    const schedule = await schedules.findSchedule(id)
    return schedule ? runNow(schedule) : { success: false, error: 'Schedule not found' }
  })
  channels.handle('cron-validate-expression', (_page, expression) => validateCron(expression))
}
