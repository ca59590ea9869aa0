import type { CronActionResult, CronSchedule } from '#shared/channels/index.ts'
import { errorText } from '#shared/result.ts'
import { getTransactionScope, type IndexDatabase } from '../database/index.ts'
import type { GetSetting } from '../settings/index.ts'
import { getMissedRuns, getNextRun } from './cron-expression.ts'
import { toSeconds } from './schedules.ts'

interface Options {
  index: Pick<
    IndexDatabase,
    | 'getDb'
    | 'getAllCronSchedules'
    | 'getEnabledDueSchedules'
    | 'updateScheduleAfterRun'
    | 'addCronExecutionLog'
    | 'completeCronExecutionLog'
  >
  getSetting: GetSetting
  executeAction(type: string, options: unknown): Promise<CronActionResult>
  onScheduleExecuted(scheduleId: string, status: 'success' | 'error'): void
}

const TICK = 60_000
const statusOf = ({ success }: CronActionResult) => (success ? 'success' : 'error')

/** Runs the schedules that are due once a minute, and at the start those that were missed. */
export function createScheduler({ index, getSetting, executeAction, onScheduleExecuted }: Options) {
  const write = <Result>(work: () => Result) => getTransactionScope(index.getDb()).step(work)
  let timer: NodeJS.Timeout | undefined

  /** Moves the schedule to its next run. One that has none would otherwise stay due, and run every minute. */
  async function storeRun({ id, cron_expression }: CronSchedule, result: CronActionResult, log: () => void) {
    let outcome = result
    let nextRun: number | null = null
    try {
      nextRun = toSeconds(getNextRun(cron_expression))
    } catch (error) {
      outcome = { success: false, error: errorText(error) }
    }
    const status = statusOf(outcome)
    await write(() => {
      index.updateScheduleAfterRun(id, nextRun, status, outcome.error)
      log()
    })
    onScheduleExecuted(id, status)
  }

  async function runSchedule(schedule: CronSchedule): Promise<void> {
    const { id, name } = schedule
    const log = await write(() => index.addCronExecutionLog(id, toSeconds(Date.now()), 'running'))
    let result: CronActionResult
    try {
      result = await executeAction(schedule.action_type, JSON.parse(schedule.action_config))
      if (!result.success) console.error(`[CronScheduler] Action failed for "${name}": ${result.error}`)
    } catch (error) {
      console.error(`[CronScheduler] Error running "${name}":`, error)
      result = { success: false, error: errorText(error) }
    }
    await storeRun(schedule, result, () =>
      index.completeCronExecutionLog(log, statusOf(result), result.summary, result.error),
    )
  }

  function startRun(schedule: CronSchedule): void {
    runSchedule(schedule).catch((error: unknown) => {
      console.error(`[CronScheduler] Unhandled error for ${schedule.id}:`, error)
    })
  }

  function wasMissed({ id, enabled, last_run, next_run, cron_expression }: CronSchedule, now: number): boolean {
    if (!enabled || last_run === null || next_run === null || next_run >= toSeconds(now)) return false
    try {
      return getMissedRuns(cron_expression, last_run * 1000, now, 1).length > 0
    } catch (error) {
      console.error(`[CronScheduler] Catch-up error for ${id}`, error)
      return false
    }
  }

  /** However many runs were missed, one catches up. */
  function catchUpMissedRuns(): void {
    if (!getSetting('automations.enabled') || !getSetting('automations.catchUpMissed')) return
    const now = Date.now()
    for (const schedule of index.getAllCronSchedules()) {
      if (!wasMissed(schedule, now)) continue
      console.log(`[CronScheduler] Catching up missed job: "${schedule.name}"`)
      startRun(schedule)
    }
  }

  function schedulerTick(): void {
    if (!getSetting('automations.enabled')) return
    for (const schedule of index.getEnabledDueSchedules(toSeconds(Date.now()))) startRun(schedule)
  }

  return {
    startCronScheduler(): void {
      timer ??= setInterval(schedulerTick, TICK).unref()
      console.log('[CronScheduler] Started (60s tick)')
      catchUpMissedRuns()
    },
    stopCronScheduler(): void {
      if (!timer) return
      clearInterval(timer)
      timer = undefined
      console.log('[CronScheduler] Stopped')
    },
    /** Runs a schedule at once because the user asked for it, even if the schedule is disabled. */
    async runNow(schedule: CronSchedule): Promise<CronActionResult> {
      const result = await executeAction(schedule.action_type, JSON.parse(schedule.action_config))
      await storeRun(
        schedule,
        result,
        () => void index.addCronExecutionLog(schedule.id, toSeconds(Date.now()), statusOf(result)),
      )
      return result
    },
  }
}
