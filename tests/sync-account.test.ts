import { afterEach, expect, test } from 'vitest'
import { type Devices, startDevices } from './sync-service/devices.ts'
import {
  ACCOUNT,
  closeSettings,
  createAccount,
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
  await b.page.getByRole('button', { name: 'Sign in again' }).click()
  await b.page.getByText("renew this device's session").waitFor()
  expect(await b.page.getByLabel('Email', { exact: true }).inputValue()).toBe(ACCOUNT.email)
  await signIn(b)
  await unlock(b, { ...ACCOUNT, vaultPassword: 'nine red lanterns' })
  await b.page.getByText('Wrong vault password. Please try again.').waitFor()
  const account = await openSettings(b, 'Account')
  await account.getByRole('button', { name: 'Delete account' }).click()
  await account.getByLabel('Type your email to confirm').waitFor()
  expect(await account.getByRole('alert').allInnerTexts()).toEqual([])
  await unlock(b)
  await b.page.getByText(OPEN).waitFor()

  await a.quit()
  await a.launch()
  await openSettings(a, 'Sync')
  await a.page.getByText(OPEN).waitFor()
})

test('whoever opens the sign-up link after closing Yorv signs in with the new password', async () => {
  devices = await startDevices()
  const { service } = devices
  const yorv = await devices.start()
  await createAccount(yorv)
  await yorv.quit()
  const { link } = service.mails().at(-1)!
  service.confirm(link)
  const { page } = yorv
  const launching = yorv.launch([link])
  // On a slow machine, the message has gone before the window takes keys.
  await yorv.until('the new window', async () => yorv.page !== page)
  await yorv.page.getByText('Your new account is ready. Sign in with its password.').waitFor()
  await launching
  await signIn(yorv)

  await yorv.quit()
  await yorv.launch([link])
  await (await openSettings(yorv, 'Account')).getByRole('heading', { name: 'Signed in' }).waitFor()
  expect(await yorv.page.getByText('Your new account is ready.').count()).toBe(0)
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
