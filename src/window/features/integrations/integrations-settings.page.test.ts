import { expect, test } from 'vitest'
import type { CalendarStatus, IpcResult } from '#shared/channels/index.ts'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('the calendar is connected and disconnected, and a failure says why', async () => {
  const answers: IpcResult<{ accountEmail: string }>[] = [
    { success: false, error: 'OAuth error: access_denied' },
    { success: false, error: 'Timed out waiting for Google sign-in' },
    { success: true, accountEmail: 'ada@example.org' },
  ]
  let status: CalendarStatus = { connected: false }
  const stored: Record<string, unknown>[] = []
  const show = () =>
    bench.show('features/integrations/integrations-settings.tsx', {
      answers: {
        getKeychainEncryptionStatus: async () => ({ available: false, platform: 'linux' }),
        calendarStatus: async () => status,
        calendarConnect: async () => {
          const answer = answers.shift()!
          if (answer.success) status = { connected: true, accountEmail: answer.accountEmail }
          return answer
        },
        calendarDisconnect: async () => {
          status = { connected: false }
          return { success: true }
        },
        saveSettings: async (settings) => Boolean(stored.push(settings)),
      },
    })
  await show()
  const { page } = bench
  const connect = page.getByRole('button', { name: 'Connect', exact: true })
  const warning = page.getByText('Connector tokens cannot be stored encrypted')
  await connect.click()
  await page.getByRole('alert').getByText("You didn't allow Yorv to read your calendar").waitFor()
  await connect.click()
  await page.getByRole('alert').getByText('Timed out waiting for Google sign-in').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await connect.click()
  await page.getByText('Connected as ada@example.org').waitFor()
  expect([await page.getByRole('alert').count(), await warning.count()]).toEqual([0, 0])

  // From now on there is a token that this machine can't keep.
  await show()
  await warning.waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: 'Dismiss warning' }).click()
  await warning.waitFor({ state: 'detached' })
  await expect.poll(() => stored.at(-1)?.['integrations.encryptionWarningDismissed']).toBe(true)
  await page.getByRole('button', { name: 'Disconnect' }).click()
  await connect.waitFor()
})
