import { getPlatformPort } from '#core/platform/index.ts'
import { findAppBridge } from '#core/runtime/bridge.ts'
import type { AppBridge, NewCronSchedule } from '#shared/channels/index.ts'

/** What the scheduler of the main process offers; a platform may have none of it. */
export interface AutomationsPort {
  getSchedules?: AppBridge['cronGetSchedules']
  createSchedule?: AppBridge['cronCreateSchedule']
  deleteSchedule?: AppBridge['cronDeleteSchedule']
  toggleSchedule?: AppBridge['cronToggleSchedule']
  getExecutionLog?: AppBridge['cronGetExecutionLog']
  runNow?: AppBridge['cronRunNow']
  validateExpression?: AppBridge['cronValidateExpression']
  onScheduleExecuted?: AppBridge['onCronScheduleExecuted']
}

export function getAutomationsPort(): AutomationsPort {
  const bridge = findAppBridge()
  return (
    getPlatformPort<AutomationsPort>('automations') ?? {
      getSchedules: bridge?.cronGetSchedules,
      createSchedule: bridge?.cronCreateSchedule,
      deleteSchedule: bridge?.cronDeleteSchedule,
      toggleSchedule: bridge?.cronToggleSchedule,
      getExecutionLog: bridge?.cronGetExecutionLog,
      runNow: bridge?.cronRunNow,
      validateExpression: bridge?.cronValidateExpression,
      onScheduleExecuted: bridge?.onCronScheduleExecuted,
    }
  )
}

export const automationsService = {
  list: async (port: AutomationsPort) => (await port.getSchedules?.()) ?? [],
  create: async (port: AutomationsPort, schedule: NewCronSchedule) => (await port.createSchedule?.(schedule)) ?? null,
  toggle: async (port: AutomationsPort, id: string, enabled: boolean) =>
    (await port.toggleSchedule?.(id, enabled)) ?? null,
  delete: async (port: AutomationsPort, id: string) => (await port.deleteSchedule?.(id)) ?? { success: false },
  executionLog: async (port: AutomationsPort, id: string, limit = 20) =>
    (await port.getExecutionLog?.(id, limit)) ?? [],
  runNow: async (port: AutomationsPort, id: string) =>
    (await port.runNow?.(id)) ?? { success: false, error: 'Automations unavailable' },
  validateExpression: async (port: AutomationsPort, expression: string) =>
    (await port.validateExpression?.(expression)) ?? { valid: false, error: 'Cron validation unavailable' },
  onScheduleExecuted: (port: AutomationsPort, callback: () => void) =>
    port.onScheduleExecuted?.(callback) ?? (() => {}),
}
