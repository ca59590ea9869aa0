import { afterEach, expect, test } from 'vitest'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { readableWords } from './sync-service/stored-notes.ts'
import { ACCOUNT, openSettings, setVaultPassword, signUp } from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

test('without a keyring nothing of the session is stored, yet the account can be deleted', async () => {
  devices = await startDevices()
  const { service } = devices
  const device = await devices.start({ environment: { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' } })
  const signedIn = device.page.waitForResponse((response) => response.ok() && response.url().endsWith('/auth/login'))
  await signUp(device, service)
  const { sessionToken } = (await (await signedIn).json()) as { sessionToken: string }
  expect(sessionToken).toMatch(/^[0-9a-f]{64}$/)
  await setVaultPassword(device)
  await device.page.getByRole('alert').getByText("Yorv cannot reach this device's secure storage").waitFor()
  expect(readableWords(device.data, [sessionToken])).toEqual([])

  const settings = await openSettings(device, 'Account')
  await settings.getByRole('button', { name: 'Delete account' }).click()
  await settings.getByLabel('Type your email to confirm').fill(ACCOUNT.email)
  service.holdDeletions()
  await settings.getByRole('button', { name: 'Permanently delete' }).click()
  await settings.getByText('still being processed').first().waitFor()
  service.finishDeletions()
  await settings.getByRole('button', { name: 'Retry account deletion' }).click()
  await settings.getByRole('button', { name: 'Sign in', exact: true }).waitFor()
  expect(service.requests().filter(({ endpoint }) => endpoint === 'deleteAccount')).toHaveLength(1)
})
