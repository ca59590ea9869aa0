import type { Connection } from '../types.ts'

/** Times are whole seconds since 1970. */
export interface CronScheduleRow {
  id: string
  name: string
  cron_expression: string
  action_type: string
  action_config: string
  enabled: number
  next_run: number | null
  last_run: number | null
  last_status: string | null
  last_error: string | null
  created_at: number
  updated_at: number
}

export interface CronExecutionRow {
  id: number
  schedule_id: string
  started_at: number
  completed_at: number | null
  status: string
  result_summary: string | null
  error: string | null
}

export const CRON_UPDATABLE_FIELDS = [
  'name',
  'cron_expression',
  'action_type',
  'action_config',
  'enabled',
  'next_run',
  'last_run',
  'last_status',
  'last_error',
  'created_at',
  'updated_at',
] as const satisfies (keyof CronScheduleRow)[]

const nowInSeconds = () => Math.floor(Date.now() / 1000)

export function createCronSchedulesRepository(connection: Connection) {
  const columns = ['id', ...CRON_UPDATABLE_FIELDS]
  const insert = connection.prepare<[CronScheduleRow]>(
    `INSERT INTO cron_schedules (${columns.join(', ')}) VALUES (${columns.map((column) => `@${column}`).join(', ')})`,
  )
  const all = connection.prepare<[], CronScheduleRow>('SELECT * FROM cron_schedules ORDER BY created_at DESC')
  const find = connection.prepare<[string], CronScheduleRow>('SELECT * FROM cron_schedules WHERE id = ?')
  const remove = connection.prepare<[string]>('DELETE FROM cron_schedules WHERE id = ?')
  const due = connection.prepare<[number], CronScheduleRow>(
    'SELECT * FROM cron_schedules WHERE enabled = 1 AND next_run <= ?',
  )
  const afterRun = connection.prepare<[Record<string, string | number | null>]>(`
    UPDATE cron_schedules SET last_run = @now, next_run = @nextRun, last_status = @status, last_error = @error,
      updated_at = @now
    WHERE id = @id`)
  const startLog = connection.prepare<[string, number, string]>(
    'INSERT INTO cron_execution_log (schedule_id, started_at, status) VALUES (?, ?, ?)',
  )
  const completeLog = connection.prepare<[number, string, string | null, string | null, number]>(
    'UPDATE cron_execution_log SET completed_at = ?, status = ?, result_summary = ?, error = ? WHERE id = ?',
  )
  const log = connection.prepare<[string, number], CronExecutionRow>(
    'SELECT * FROM cron_execution_log WHERE schedule_id = ? ORDER BY started_at DESC, id DESC LIMIT ?',
  )

  return {
    createCronSchedule: (schedule: CronScheduleRow): void => void insert.run(schedule),
    getAllCronSchedules: (): CronScheduleRow[] => all.all(),
    getCronSchedule: (id: string): CronScheduleRow | null => find.get(id) ?? null,
    updateCronSchedule(id: string, changes: Partial<CronScheduleRow>): void {
      // Only names from the list become part of the statement.
      const fields = CRON_UPDATABLE_FIELDS.filter((field) => changes[field] !== undefined)
      if (fields.length === 0) return
      const assignments = fields.map((field) => `${field} = ?`).join(', ')
      connection
        .prepare(`UPDATE cron_schedules SET ${assignments} WHERE id = ?`)
        .run(...fields.map((field) => changes[field]), id)
    },
    deleteCronSchedule: (id: string): void => void remove.run(id),
    getEnabledDueSchedules: (now: number): CronScheduleRow[] => due.all(now),
    updateScheduleAfterRun: (id: string, nextRun: number | null, status: string, error: string | null = null): void =>
      void afterRun.run({ id, nextRun, status, error, now: nowInSeconds() }),
    addCronExecutionLog: (scheduleId: string, startedAt: number, status: string): number =>
      Number(startLog.run(scheduleId, startedAt, status).lastInsertRowid),
    completeCronExecutionLog: (
      logId: number,
      status: string,
      summary: string | null = null,
      error: string | null = null,
    ): void => void completeLog.run(nowInSeconds(), status, summary, error, logId),
    getCronExecutionLog: (scheduleId: string, limit = 20): CronExecutionRow[] => log.all(scheduleId, limit),
  }
}
