import { event, request } from './define.ts'

/** A stored schedule. All times of automations are whole seconds since 1970. */
export interface CronSchedule {
  id: string
  name: string
  /** Minute, hour, day of month, month and day of week, in local time. */
  cron_expression: string
  action_type: string
  /** JSON. */
  action_config: string
  enabled: number
  next_run: number | null
  last_run: number | null
  last_status: string | null
  last_error: string | null
  created_at: number
  updated_at: number
}

export interface CronExecution {
  id: number
  schedule_id: string
  started_at: number
  /** Null while it runs, and when the user has started it. */
  completed_at: number | null
  status: string
  result_summary: string | null
  error: string | null
}

export interface NewCronSchedule {
  name: string
  cronExpression: string
  actionType: string
  actionConfig: Record<string, unknown>
  enabled?: boolean
}

export interface CronActionResult {
  success: boolean
  summary?: string
  error?: string
}

export const automationsChannels = {
  /** The newest first. */
  cronGetSchedules: request<() => CronSchedule[]>()('cron-get-schedules'),
  cronGetSchedule: request<(id: string) => CronSchedule | null>()('cron-get-schedule'),
  cronCreateSchedule: request<(schedule: NewCronSchedule) => CronSchedule>()('cron-create-schedule'),
  cronUpdateSchedule:
    request<(id: string, changes: Partial<NewCronSchedule>) => CronSchedule | null>()('cron-update-schedule'),
  cronDeleteSchedule: request<(id: string) => { success: boolean }>()('cron-delete-schedule'),
  cronToggleSchedule: request<(id: string, enabled: boolean) => CronSchedule | null>()('cron-toggle-schedule'),
  cronGetExecutionLog: request<(id: string, limit?: number) => CronExecution[]>()('cron-get-execution-log'),
  cronRunNow: request<(id: string) => CronActionResult>()('cron-run-now'),
  cronValidateExpression:
    request<(expression: string) => { valid: boolean; error?: string }>()('cron-validate-expression'),
  onCronScheduleExecuted: event<{ scheduleId: string; status: string }>()('cron-schedule-executed'),
}
