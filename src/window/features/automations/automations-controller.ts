import { resolvePort, type PortOptions } from '#core/platform/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import type { NewCronSchedule } from '#shared/channels/index.ts'
import { automationsService as service, getAutomationsPort, type AutomationsPort } from './automations-service.ts'

/** What the user does here is counted, once it has been done. */
function createAutomationsController(options: PortOptions<AutomationsPort> = {}) {
  const port = () => resolvePort(options, getAutomationsPort)

  return {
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
}

export const automationsController = createAutomationsController()
