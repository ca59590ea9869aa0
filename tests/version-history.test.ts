import { afterEach, expect, test } from 'vitest'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { ACCOUNT, closeSettings, openSettings, openVersionHistory, signUp } from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

test('an earlier revision comes back once the service has what was typed', async () => {
  devices = await startDevices()
  const yorv = await devices.start({
    isBlobBuild: true,
    notes: { 'Plan.md': 'Sow beans\n' },
  })
  const { page } = yorv
  await signUp(yorv, devices.service)
  const settings = await openSettings(yorv, 'Sync')
  await settings.getByRole('button', { name: 'Sync this vault' }).click()
  for (const label of ['Vault password', 'Confirm vault password'])
    await page.getByLabel(label, { exact: true }).fill(ACCOUNT.vaultPassword)
  await page.getByRole('button', { name: 'Set password & connect' }).click()
  await page.getByRole('button', { name: 'Upload these files' }).click()
  await page.getByText('Sync is now on').waitFor()
  await page.getByRole('button', { name: 'Done', exact: true }).click()
  await closeSettings(yorv)

  await yorv.openNote('Plan', 'Sow beans')
  await yorv.press('Control+Home')
  await yorv.type('Typed. ')
  const history = await openVersionHistory(yorv)
  await history.getByRole('button', { name: /^v1/ }).click()
  await history.locator('[data-diff-operation=insert]').filter({ hasText: 'Sow beans' }).waitFor()
  await history.getByRole('button', { name: 'Restore this revision' }).click()
  await history.getByRole('button', { name: 'Restore revision' }).click()
  await history.waitFor({ state: 'detached' })
  expect(await yorv.read('Plan.md')).toBe('Sow beans\n')

  const later = await openVersionHistory(yorv)
  await later.getByRole('button', { name: /^v3/ }).waitFor()
  await later.getByRole('button', { name: /^v2/ }).click()
  await later.locator('[data-diff-operation=insert]').filter({ hasText: 'Typed. Sow beans' }).waitFor()
  await yorv.press('Escape')
})
