import { execFileSync } from 'node:child_process'
import { readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { notesOf } from './sync-service/random-run.ts'
import {
  ACCOUNT,
  connect,
  openSettings,
  settleConflicts,
  setVaultPassword,
  signIn,
  signUp,
  startPair,
  unlock,
  untilArrived,
  untilSynced,
} from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

const notes = { 'Plan.md': 'Running water.\n', 'Garden/Beans.md': '# Beans\n' }

async function stopSyncing(yorv: Driver) {
  const settings = await openSettings(yorv, 'Sync')
  await settings.getByRole('button', { name: 'Stop syncing this folder' }).click()
  await settings.getByRole('button', { name: 'Stop syncing', exact: true }).click()
  await settings.getByText('Create a cloud vault').waitFor()
}

test('after a missing folder, full storage, an expired sign-in, a new epoch and with a new account sync goes on, and every note stays', async () => {
  devices = await startDevices()
  const { service } = devices
  const yorv = await devices.start({ notes })
  const requestsSince = (count: number) => service.requests().slice(count)
  const shows = (text: string) => yorv.page.getByRole('alert').getByText(text).waitFor()
  await signUp(yorv, service)
  await setVaultPassword(yorv)
  await connect(yorv)
  await untilSynced(yorv)

  renameSync(yorv.vault, `${yorv.vault} elsewhere`)
  await yorv.page.evaluate(() => void dispatchEvent(new Event('focus')))
  await shows('Yorv cannot open this folder at the moment.')
  renameSync(`${yorv.vault} elsewhere`, yorv.vault)
  await untilSynced(yorv)

  service.limitStorage(ACCOUNT.email, 1)
  await yorv.write('More.md', 'More words.\n')
  await shows('Your cloud storage is full.')
  service.limitStorage(ACCOUNT.email, null)
  await yorv.page.getByRole('button', { name: 'Retry' }).click()
  await untilSynced(yorv)

  service.expireTokens()
  await yorv.write('More.md', 'Even more words.\n')
  await shows('Your sync sign-in has expired.')
  const asked = service.requests().length
  await yorv.write('More.md', 'Too many words.\n')
  const settings = await openSettings(yorv, 'Account')
  await settings.getByRole('button', { name: 'Sign out' }).click()
  await settings.getByRole('button', { name: 'Sign in', exact: true }).waitFor()
  await yorv.page.evaluate(([from, to]) => window.appBridge!.runtimeFsRename(from, to), [
    join(yorv.vault, 'Garden'),
    join(yorv.vault, 'Orchard'),
  ] as const)
  await signIn(yorv)
  // Nothing was tried in vain before that.
  expect(requestsSince(asked).filter(({ status }) => status === 401)).toHaveLength(0)
  await unlock(yorv)
  await untilSynced(yorv)
  expect(requestsSince(asked).filter(({ body }) => body.includes('"kind":"delete"'))).toHaveLength(0)

  service.expireTokens()
  await yorv.write('More.md', 'Some more words.\n')
  await shows('Your sync sign-in has expired.')
  await settings.getByRole('button', { name: 'Sign in again' }).click()
  expect(await settings.getByLabel('Email', { exact: true }).inputValue()).toBe(ACCOUNT.email)
  await signIn(yorv)
  await unlock(yorv)
  await untilSynced(yorv)

  service.raiseEpoch(
    service
      .requests()
      .find(({ endpoint }) => endpoint === 'changes')!
      .path.split('/')[5]!,
  )
  await yorv.write('More.md', 'Words of a new age.\n')
  await stopSyncing(yorv)
  await connect(yorv, 'My vault')
  await untilSynced(yorv)

  await openSettings(yorv, 'Account')
  await settings.getByRole('button', { name: 'Delete account' }).click()
  await settings.getByLabel('Type your email to confirm').fill(ACCOUNT.email.toUpperCase())
  await settings.getByRole('button', { name: 'Permanently delete' }).click()
  await settings.getByText('Your Yorv account and hosted sync data have been deleted from Yorv.').waitFor()
  await signUp(yorv, service, { ...ACCOUNT, email: 'grace@example.com' })
  await setVaultPassword(yorv)
  await settings.getByText('still connected to a cloud vault of another account').waitFor()
  await stopSyncing(yorv)
  expect(await connect(yorv)).toContain('3 local files to upload')
  await untilSynced(yorv)
  expect(await yorv.read('Plan.md')).toBe(notes['Plan.md'])
  expect(await yorv.read('Orchard/Beans.md')).toBe(notes['Garden/Beans.md'])
  expect(await yorv.read('More.md')).toBe('Words of a new age.\n')
})

test('a backup that is put back into a synced vault deletes no newer note, here or elsewhere', async () => {
  devices = await startDevices()
  const [a, b] = await startPair(devices, notes)
  const backups = join(a.vault, '.yorv/backups')
  const archive = await a.until('the backup', async () => readdirSync(backups).find((name) => name.endsWith('.gz')))
  await a.write('Plan.md', 'Running water and light.\n')
  await a.write('Roof.md', 'Slates.\n')
  await untilArrived(
    [a, b],
    'the newer notes',
    async () => (await b.read('Roof.md')) && (await b.read('Plan.md')).includes('light'),
  )

  await a.quit()
  const kept = join(a.folder, 'backup.tar.gz')
  renameSync(join(backups, archive), kept)
  for (const name of readdirSync(a.vault)) rmSync(join(a.vault, name), { recursive: true })
  execFileSync('tar', ['-xzf', kept, '-C', a.vault])
  await a.launch()
  const settings = await openSettings(a, 'Sync')
  await settings.getByText('was copied from elsewhere').waitFor()
  await stopSyncing(a)
  await connect(a, 'My vault')
  await a.until('the newer note', async () => (await a.read('Roof.md')) === 'Slates.\n')
  await settings.getByRole('button', { name: /^Conflict Center \(/ }).waitFor()
  await settleConflicts(a)
  await untilArrived([a, b], 'both texts', async () => {
    const texts = await Promise.all([a, b].map(async (device) => [...notesOf(device).values()].join('\n')))
    return texts.every((text) => text.includes('Running water.') && text.includes('light') && text.includes('Slates'))
  })
})
