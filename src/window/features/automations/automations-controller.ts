import { trackEvent } from '#core/telemetry/index.ts'
import type { NewCronSchedule } from '#shared/channels/index.ts'
import { automationsService as service, getAutomationsPort as port } from './automations-service.ts'

/** What the user does here is counted, once it has been done. */
export const automationsController = {
  list: () => service.list(port()),
  executionLog: (id: string, limit?: number) => service.executionLog(port(), id, limit),
  validateExpression: (expression: string) => service.validateExpression(port(), expression),
  onScheduleExecuted: (callback: () => void) => service.onScheduleExecuted(port(), callback),

  createStarted: () => trackEvent('automation_create_started'),
  async create(schedule: NewCronSchedule, preset: string) {
    const created = await service.create(port(), schedule)
    trackEvent('automation_created', { action_type: schedule.actionType, preset })
    return created
  },
  async toggle(id: string, enabled: boolean) {
    const schedule = await service.toggle(port(), id, enabled)
    trackEvent('automation_toggled', { enabled })
    return schedule
  },
  async delete(id: string) {
    const result = await service.delete(port(), id)
    trackEvent('automation_deleted')
    return result
  },
  async runNow(id: string) {
    const result = await service.runNow(port(), id)
    trackEvent('automation_run_now')
    return result
  },
}
