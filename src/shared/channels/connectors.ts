import type { CalendarDays, CalendarEvent, CalendarRange, CalendarStatus, DayEventsAnswer } from './calendar.ts'
import { event, request } from './define.ts'
import type { IpcResult } from './results.ts'

/** Connectors, calendar, catalogue and automations. */
export const connectorsChannels = {
  getKeychainEncryptionStatus: request<(...args: any[]) => unknown>()('get-keychain-encryption-status'),
  calendarStatus: request<() => CalendarStatus>()('calendar-status'),
  calendarConnect: request<() => IpcResult<{ accountEmail: string }>>()('calendar-connect'),
  calendarDisconnect: request<(...args: any[]) => unknown>()('calendar-disconnect'),
  calendarGetTodayEvents: request<() => DayEventsAnswer>()('calendar-get-today-events'),
  calendarGetEventsForDate: request<(date: string) => DayEventsAnswer>()('calendar-get-events-for-date'),
  calendarGetEventsForRange: request<(range: CalendarRange) => CalendarDays>()('calendar-get-events-for-range'),
  calendarCreateMeetingNote:
    request<(event: CalendarEvent) => IpcResult<{ path: string }>>()('calendar-create-meeting-note'),
  calendarGetEventLink: request<(...args: any[]) => unknown>()('calendar-get-event-link'),
  calendarClearEventLink: request<(...args: any[]) => unknown>()('calendar-clear-event-link'),
  collectionsLookup: request<(...args: any[]) => unknown>()('collections-lookup'),
  collectionsDownloadCover: request<(...args: any[]) => unknown>()('collections-download-cover'),
  cronGetSchedules: request<(...args: any[]) => unknown>()('cron-get-schedules'),
  cronGetSchedule: request<(...args: any[]) => unknown>()('cron-get-schedule'),
  cronCreateSchedule: request<(...args: any[]) => unknown>()('cron-create-schedule'),
  cronUpdateSchedule: request<(...args: any[]) => unknown>()('cron-update-schedule'),
  cronDeleteSchedule: request<(...args: any[]) => unknown>()('cron-delete-schedule'),
  cronToggleSchedule: request<(...args: any[]) => unknown>()('cron-toggle-schedule'),
  cronGetExecutionLog: request<(...args: any[]) => unknown>()('cron-get-execution-log'),
  cronRunNow: request<(...args: any[]) => unknown>()('cron-run-now'),
  cronValidateExpression: request<(...args: any[]) => unknown>()('cron-validate-expression'),
  connector: {
    list: request<(...args: any[]) => unknown>()('connector:list'),
    status: request<(...args: any[]) => unknown>()('connector:status'),
    connect: request<(...args: any[]) => unknown>()('connector:connect'),
    disconnect: request<(...args: any[]) => unknown>()('connector:disconnect'),
    listTools: request<(...args: any[]) => unknown>()('connector:list-tools'),
    callTool: request<(...args: any[]) => unknown>()('connector:call-tool'),
    setCredentials: request<(...args: any[]) => unknown>()('connector:set-credentials'),
  },
  onCronScheduleExecuted: event<{ scheduleId: string; status: string }>()('cron-schedule-executed'),
}
