import type { IpcResult } from '../result.ts'
import type { CalendarDays, CalendarEvent, CalendarRange, CalendarStatus, DayEventsAnswer } from './calendar.ts'
import { event, request } from './define.ts'

/** Connectors, calendar, catalogue and automations. */
export const connectorsChannels = {
  getKeychainEncryptionStatus: request<(...args: unknown[]) => unknown>()('get-keychain-encryption-status'),
  calendarStatus: request<() => CalendarStatus>()('calendar-status'),
  calendarConnect: request<() => IpcResult<{ accountEmail: string }>>()('calendar-connect'),
  calendarDisconnect: request<(...args: unknown[]) => unknown>()('calendar-disconnect'),
  calendarGetTodayEvents: request<() => DayEventsAnswer>()('calendar-get-today-events'),
  calendarGetEventsForDate: request<(date: string) => DayEventsAnswer>()('calendar-get-events-for-date'),
  calendarGetEventsForRange: request<(range: CalendarRange) => CalendarDays>()('calendar-get-events-for-range'),
  calendarCreateMeetingNote:
    request<(event: CalendarEvent) => IpcResult<{ path: string }>>()('calendar-create-meeting-note'),
  calendarGetEventLink: request<(...args: unknown[]) => unknown>()('calendar-get-event-link'),
  calendarClearEventLink: request<(...args: unknown[]) => unknown>()('calendar-clear-event-link'),
  collectionsLookup: request<(...args: unknown[]) => unknown>()('collections-lookup'),
  collectionsDownloadCover: request<(...args: unknown[]) => unknown>()('collections-download-cover'),
  cronGetSchedules: request<(...args: unknown[]) => unknown>()('cron-get-schedules'),
  cronGetSchedule: request<(...args: unknown[]) => unknown>()('cron-get-schedule'),
  cronCreateSchedule: request<(...args: unknown[]) => unknown>()('cron-create-schedule'),
  cronUpdateSchedule: request<(...args: unknown[]) => unknown>()('cron-update-schedule'),
  cronDeleteSchedule: request<(...args: unknown[]) => unknown>()('cron-delete-schedule'),
  cronToggleSchedule: request<(...args: unknown[]) => unknown>()('cron-toggle-schedule'),
  cronGetExecutionLog: request<(id: string, limit?: number) => unknown>()('cron-get-execution-log'),
  cronRunNow: request<(...args: unknown[]) => unknown>()('cron-run-now'),
  cronValidateExpression: request<(...args: unknown[]) => unknown>()('cron-validate-expression'),
  connector: {
    list: request<(...args: unknown[]) => unknown>()('connector:list'),
    status: request<(...args: unknown[]) => unknown>()('connector:status'),
    connect: request<(...args: unknown[]) => unknown>()('connector:connect'),
    disconnect: request<(...args: unknown[]) => unknown>()('connector:disconnect'),
    listTools: request<(...args: unknown[]) => unknown>()('connector:list-tools'),
    callTool: request<(...args: unknown[]) => unknown>()('connector:call-tool'),
    setCredentials: request<(...args: unknown[]) => unknown>()('connector:set-credentials'),
  },
  onCronScheduleExecuted: event<{ scheduleId: string; status: string }>()('cron-schedule-executed'),
}
