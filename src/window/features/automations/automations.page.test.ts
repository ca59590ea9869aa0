import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'
import type { CronSchedule } from '#shared/channels/index.ts'

const bench = screenBench()
const now = Date.parse('2027-01-06T11:00') / 1000
const schedule: CronSchedule = {
  id: 'a',
  name: 'Morning note',
  cron_expression: '0 9 * * 1-5',
  action_type: 'create_daily_note',
  action_config: '{}',
  enabled: 1,
  next_run: now + 7530,
  last_run: now - 3 * 3600,
  last_status: 'error',
  last_error: 'No vault open',
  created_at: 1,
  updated_at: 1,
}

test('schedules are created, run, switched off and deleted', async () => {
  await bench.page.clock.setFixedTime(now * 1000)
  let schedules: CronSchedule[] = []
  const { send } = await bench.show('features/automations/automations.tsx', {
    answers: {
      cronGetSchedules: async () => schedules,
      cronCreateSchedule: async ({ name, cronExpression }) => {
        schedules = [{ ...schedule, name, cron_expression: cronExpression }]
        return schedules[0]!
      },
      cronValidateExpression: async (expression) =>
        expression === schedule.cron_expression ? { valid: true } : { valid: false, error: 'Error: expected 5 fields' },
      cronGetExecutionLog: async () => [
        {
          id: 1,
          schedule_id: 'a',
          started_at: now - 3 * 3600,
          completed_at: null,
          status: 'success',
          result_summary: 'Daily note already exists',
          error: null,
        },
      ],
      cronRunNow: async () => {
        schedules = [{ ...schedules[0]!, last_run: now, last_status: 'success', last_error: null }]
        return { success: true }
      },
      cronToggleSchedule: async (_id, enabled) => {
        schedules = [{ ...schedules[0]!, enabled: Number(enabled) }]
        return schedules[0]!
      },
      cronDeleteSchedule: async () => {
        schedules = []
        return { success: true }
      },
    },
  })
  const { page } = bench
  await page.getByText('No automations yet. Create one to get started.').waitFor()
  await page.getByRole('button', { name: 'New Automation' }).dblclick()
  // The name has the focus.
  await page.keyboard.type(' ')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').filter({ hasText: 'Give your automation a name' }).waitFor()
  await page.keyboard.type('Morning note')
  await page.getByRole('button', { name: 'Use custom cron expression' }).click()
  const expression = page.getByRole('textbox', { name: 'Cron expression' })
  await expression.fill('0 9 *')
  await expression.press('Enter')
  await page.getByRole('alert').filter({ hasText: 'Error: expected 5 fields' }).waitFor()
  await expression.fill('0 9 * * 1-5')
  await page.getByText('Weekdays at 9:00 AM').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: 'Create' }).click()
  await page.locator(':focus', { hasText: 'New Automation' }).waitFor()

  const item = page.getByRole('button', { name: /^Morning note/ })
  await item.filter({ hasText: /Weekdays at 9:00 AM - Next: in 2h 5m/ }).click()
  await page.getByText('Last run: 3h ago - No vault open').waitFor()
  await page.getByText('3h ago - Daily note already exists').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: 'Run Now' }).click()
  await page.getByText('Last run: just now').waitFor()
  await page.getByRole('switch', { name: 'Disable Morning note' }).click()
  await page.getByRole('switch', { name: 'Enable Morning note' }).waitFor()
  expect(await item.textContent()).not.toContain('Next')

  schedules = [{ ...schedules[0]!, name: 'Morning note, renamed' }]
  send('onCronScheduleExecuted', { scheduleId: 'a', status: 'success' })
  await page.getByText('Morning note, renamed').waitFor()
  await page.getByRole('button', { name: 'Delete' }).click()
  await page.getByText('No automations yet').waitFor()
})
