import type { AutomationAction } from './automation-choices.ts'

/** A schedule as the main process stores it; times are seconds. */
export interface AutomationSchedule {
  id: string
  name: string
  cron_expression: string
  action_type: AutomationAction
  /** JSON */
  action_config: string
  enabled: 0 | 1
  next_run: number | null
  last_run: number | null
  last_status: 'success' | 'error' | null
  last_error: string | null
}

export interface NewAutomation {
  name: string
  cronExpression: string
  actionType: AutomationAction
  actionConfig: object
}

export interface AutomationRun {
  id: string
  schedule_id: string
  started_at: number
  status: 'running' | 'success' | 'error'
}

/** What the scheduler of the main process offers; a platform may have none of it. */
export interface AutomationsPort {
  getSchedules?(): Promise<AutomationSchedule[]>
  createSchedule?(schedule: NewAutomation): Promise<AutomationSchedule | null>
  toggleSchedule?(id: string, enabled: boolean): Promise<AutomationSchedule | null>
  deleteSchedule?(id: string): Promise<{ success: boolean }>
  getExecutionLog?(id: string, limit: number): Promise<AutomationRun[]>
  runNow?(id: string): Promise<{ success: boolean; summary?: string; error?: string }>
  validateExpression?(expression: string): Promise<{ valid: boolean; error?: string }>
  onScheduleExecuted?(callback: (run: { scheduleId: string; status: string }) => void): () => void
}

export const automationsService = {
  list: async (port: AutomationsPort) => (await port.getSchedules?.()) ?? [],
  create: async (port: AutomationsPort, schedule: NewAutomation) => (await port.createSchedule?.(schedule)) ?? null,
  toggle: async (port: AutomationsPort, id: string, enabled: boolean) =>
    (await port.toggleSchedule?.(id, enabled)) ?? null,
  delete: async (port: AutomationsPort, id: string) => (await port.deleteSchedule?.(id)) ?? { success: false },
  executionLog: async (port: AutomationsPort, id: string, limit = 20) =>
    (await port.getExecutionLog?.(id, limit)) ?? [],
  runNow: async (port: AutomationsPort, id: string) =>
    (await port.runNow?.(id)) ?? { success: false, error: 'Automations unavailable' },
  validateExpression: async (port: AutomationsPort, expression: string) =>
    (await port.validateExpression?.(expression)) ?? { valid: false, error: 'Cron validation unavailable' },
  onScheduleExecuted: (port: AutomationsPort, callback: (run: { scheduleId: string; status: string }) => void) =>
    port.onScheduleExecuted?.(callback) ?? (() => {}),
}
