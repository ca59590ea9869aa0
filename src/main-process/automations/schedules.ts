import { randomUUID } from 'node:crypto'
import type { CronExecution, CronSchedule, NewCronSchedule } from '#shared/channels/index.ts'
import type { CallbackDb } from '../database/index.ts'
import { getNextRun } from './cron-expression.ts'

export const toSeconds = (time: number | Date) => Math.floor(+time / 1000)
const nextRunOf = (expression: string) => toSeconds(getNextRun(expression))

/** What the user stores; its writes are heard of by the database's observers, unlike those of the runs. */
export function createScheduleStore(getDb: () => CallbackDb) {
  const read = async <Row>(sql: string, ...params: (string | number)[]) =>
    (await getDb().query(sql, params)) as unknown as Row[]

  const findSchedule = async (id: string): Promise<CronSchedule | null> =>
    (await read<CronSchedule>('SELECT * FROM cron_schedules WHERE id = ?', id))[0] ?? null

  /** The names of the columns come from this file only. */
  async function update(id: string, changes: Partial<CronSchedule>): Promise<CronSchedule | null> {
    const given = Object.entries(changes).filter(([, value]) => value !== undefined)
    const assignments = given.map(([column]) => `${column} = ?`).join(', ')
    await getDb().run(`UPDATE cron_schedules SET ${assignments} WHERE id = ?`, [...given.map(([, value]) => value), id])
    return findSchedule(id)
  }

  return {
    allSchedules: () => read<CronSchedule>('SELECT * FROM cron_schedules ORDER BY created_at DESC, rowid DESC'),
    findSchedule,
    executionLogForSchedule: (id: string, limit = 20) =>
      read<CronExecution>(
        'SELECT * FROM cron_execution_log WHERE schedule_id = ? ORDER BY started_at DESC, id DESC LIMIT ?',
        id,
        limit,
      ),

    /** Throws when the expression never matches. */
    async createSchedule({ name, cronExpression, actionType, actionConfig, enabled = true }: NewCronSchedule) {
      const id = randomUUID()
      const now = toSeconds(Date.now())
      await getDb().run(
        `INSERT INTO cron_schedules
          (id, name, cron_expression, action_type, action_config, enabled, next_run, created_at, updated_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        [
          id,
          name,
          cronExpression,
          actionType,
          JSON.stringify(actionConfig),
          Number(enabled),
          nextRunOf(cronExpression),
          now,
          now,
        ],
      )
      return (await findSchedule(id))!
    },

    updateSchedule: (
      id: string,
      { name, cronExpression, actionType, actionConfig, enabled }: Partial<NewCronSchedule>,
    ) =>
      update(id, {
        name,
        cron_expression: cronExpression,
        next_run: cronExpression === undefined ? undefined : nextRunOf(cronExpression),
        action_type: actionType,
        action_config: actionConfig && JSON.stringify(actionConfig),
        enabled: enabled === undefined ? undefined : Number(enabled),
        updated_at: toSeconds(Date.now()),
      }),

    /** Runs missed while it was off are not caught up. */
    async toggleSchedule(id: string, enabled: boolean) {
      const schedule = await findSchedule(id)
      if (!schedule) return null
      const next_run = enabled ? nextRunOf(schedule.cron_expression) : undefined
      return update(id, { enabled: Number(enabled), next_run, updated_at: toSeconds(Date.now()) })
    },

    /** With the log of its runs. */
    async deleteSchedule(id: string) {
      await getDb().run('DELETE FROM cron_schedules WHERE id = ?', [id])
      return { success: true }
    },
  }
}
