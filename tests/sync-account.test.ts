import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type Devices, startDevices } from './sync-service/devices.ts'
import {
  ACCOUNT,
  closeSettings,
  openSettings,
  setVaultPassword,
  signIn,
  signUp,
  unlock,
} from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

const OPEN = 'Create a cloud vault'

test('the vault password is set once for all devices, and survives a restart', async () => {
  devices = await startDevices()
  const { service } = devices
  const [a, b] = await Promise.all([devices.start(), devices.start()])
  await signUp(a, service)
  // Signed in while there was no vault password yet.
  await signIn(b)
  await setVaultPassword(a)
  await a.page.getByText(OPEN).waitFor()

  const keysSet = () => service.requests().filter(({ endpoint }) => endpoint === 'changeEncryptionPassword').length
  expect(keysSet()).toBe(1)
  await setVaultPassword(b)
  await b.page.getByRole('alert').getByText('This account already has a vault password.').waitFor()
  expect(keysSet()).toBe(1)
  const settings = await openSettings(b, 'Account')
  await settings.getByRole('button', { name: 'Sign out' }).click()
  await signIn(b)
  await unlock(b)
  await b.page.getByText(OPEN).waitFor()

  await a.quit()
  await a.launch()
  await openSettings(a, 'Sync')
  await a.page.getByText(OPEN).waitFor()
})

test('without a service the settings say so, and nothing else changes', async () => {
  devices = await startDevices()
  const yorv = await devices.start({ environment: { YORV_SYNC_URL: '' }, notes: { 'Plan.md': 'Running water.' } })
  for (const category of ['Account', 'Sync'] as const) {
    const settings = await openSettings(yorv, category)
    await settings.getByText('No sync service is set up for this copy of Yorv.').waitFor()
    expect(await settings.getByRole('button', { name: /Sign in/ }).count()).toBe(0)
  }
  await closeSettings(yorv)
  await yorv.openNote('Plan', 'Running water')
  expect(await yorv.page.getByTestId('foundation-sync-badge').count()).toBe(0)
  expect(devices.service.requests()).toEqual([])
})

test('without a keyring the account works until the program ends, and nothing secret is stored', async () => {
  devices = await startDevices()
  const yorv = await devices.start({ environment: { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' } })
  let token = ''
  yorv.page.on('request', (request) => (token ||= request.headers().authorization?.slice('Bearer '.length) ?? ''))
  await signUp(yorv, devices.service)
  await setVaultPassword(yorv)
  await yorv.page.getByRole('alert').getByText("Yorv cannot reach this device's secure storage").waitFor()

  expect(token).toMatch(/^[0-9a-f]{64}$/)
  const files = await readdir(yorv.data, { recursive: true, withFileTypes: true })
  for (const file of files.filter((entry) => entry.isFile())) {
    const bytes = await readFile(join(file.parentPath, file.name)).catch(() => Buffer.alloc(0))
    expect(bytes.includes(token), file.name).toBe(false)
  }
  const settings = await openSettings(yorv, 'Account')
  await settings.getByRole('button', { name: 'Delete account' }).click()
  await settings.getByLabel('Type your email to confirm').fill(ACCOUNT.email.toUpperCase())
  await settings.getByRole('button', { name: 'Permanently delete' }).click()
  await settings.getByText('Your Yorv account and hosted sync data have been deleted from Yorv.').waitFor()
})
