import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { ACCOUNT, openSettings, startBlobPair } from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

const NOTES = ['Fence.md', 'Gone.md', 'Heron.md', 'Plan.md']
const notesOf = ({ vault }: Driver) => readdirSync(vault).filter((name) => name.endsWith('.md'))
const confirm = ({ page }: Driver) => page.getByRole('button', { name: 'OK', exact: true }).click()

test('a deleted note comes back from the trash, and no note goes with the cloud vault or the account', async () => {
  devices = await startDevices()
  const { blobs } = devices.service
  const [a, b] = await startBlobPair(devices, Object.fromEntries(NOTES.map((name) => [name, `# ${name}\n`])))
  rmSync(join(a.vault, 'Gone.md'))
  await b.until('the deletion', async () => !notesOf(b).includes('Gone.md'))
  const second = await openSettings(b, 'Sync')
  await second.getByRole('button', { name: /^Trash/ }).click()
  await second.getByRole('list', { name: 'Deleted notes' }).getByRole('button', { name: 'Restore' }).click()
  await confirm(b)
  for (const device of [a, b]) await device.until('the note', async () => notesOf(device).includes('Gone.md'))
  expect(await a.read('Gone.md')).toBe('# Gone.md\n')

  const first = await openSettings(a, 'Sync')
  await first.getByRole('button', { name: 'Change', exact: true }).click()
  await confirm(a)
  await first.getByRole('button', { name: /^Delete / }).click()
  await confirm(a)
  await a.until('the end of the cloud vault', async () => blobs.vaults().length === 0)

  const account = await openSettings(b, 'Account')
  await account.getByRole('button', { name: 'Delete account' }).click()
  await account.getByLabel('Type your email to confirm').fill(ACCOUNT.email)
  await account.getByRole('button', { name: 'Permanently delete' }).click()
  await account.getByRole('button', { name: 'Sign in', exact: true }).waitFor()
  for (const device of [a, b]) {
    expect(notesOf(device).toSorted()).toEqual(NOTES)
    const connections = "SELECT value FROM preferences WHERE key = 'sync.vault_connections'"
    expect(await device.query(connections)).toEqual([{ value: '{}' }])
  }
})
