import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import type { EndpointName } from './sync-service/endpoints.ts'
import { ACCOUNT, closeSettings, openSettings, openVersionHistory, startBlobPair } from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

const NOTES = ['Fence.md', 'Gone.md', 'Heron.md', 'Plan.md']
const notesOf = ({ vault }: Driver) => readdirSync(vault).filter((name) => name.endsWith('.md'))
const confirm = ({ page }: Driver) => page.getByRole('button', { name: 'OK', exact: true }).click()

/** The program ends while the service does what it was asked. */
async function killDuring(device: Driver, endpoint: EndpointName, ask: () => Promise<void>): Promise<void> {
  const { service } = devices
  service.play({ fault: { kind: 'delay', milliseconds: 2000 }, endpoint })
  await ask()
  await device.until('the request', async () => service.faultsLeft() === 0)
  await device.kill()
  await device.until('the deletion', async () => service.requests().some((request) => request.endpoint === endpoint))
  await device.launch()
}

test('earlier texts and deleted notes come back, and no note goes with the cloud vault or the account', async () => {
  devices = await startDevices()
  const { service } = devices
  const [a, b] = await startBlobPair(devices, {
    ...Object.fromEntries(NOTES.map((name) => [name, `# ${name}\n`])),
    'Private/Diary.md': '# Diary.md\n',
  })

  await closeSettings(a)
  await a.openNote('Plan', 'Plan.md')
  await a.press('Control+Home')
  await a.type('Typed. ')
  const history = await openVersionHistory(a)
  await history.getByRole('button', { name: /^v1/ }).click()
  await history.locator('[data-diff-operation=insert]').filter({ hasText: 'Plan.md' }).waitFor()
  service.goOffline()
  await history.getByRole('button', { name: 'Restore this revision' }).click()
  const restore = history.getByRole('button', { name: 'Restore revision' })
  await restore.click()
  await history.getByRole('alert').filter({ hasText: 'Could not reach the sync server.' }).waitFor()
  expect(await a.read('Plan.md')).toContain('Typed.')
  service.goOnline()
  // The restore is refused while another run is active.
  await a.until('the earlier text', async () => {
    await restore.click({ timeout: 1000 }).catch(() => {})
    return (await a.read('Plan.md')) === '# Plan.md\n'
  })
  await history.waitFor({ state: 'detached' })
  await openVersionHistory(a)
  await history.getByRole('button', { name: /^v3/ }).waitFor()
  await history.getByRole('button', { name: /^v2/ }).click()
  await history.locator('[data-diff-operation=insert]').filter({ hasText: '# Typed. Plan.md' }).waitFor()
  await a.press('Escape')
  await history.waitFor({ state: 'detached' })

  const sync = await openSettings(a, 'Sync')
  await sync.getByRole('button', { name: /^Excluded Folders/ }).click()
  await sync.getByLabel('Folder name').fill('Private')
  await sync.getByRole('button', { name: 'Add', exact: true }).click()
  await sync.getByRole('button', { name: 'Remove Private' }).waitFor()
  await closeSettings(a)
  await a.openNote('Diary', 'Diary.md')
  await a.press('Control+Home')
  await a.type('Typed. ')
  await openVersionHistory(a)
  await history.getByRole('button', { name: /^v1/ }).click()
  await history.getByRole('button', { name: 'Restore this revision' }).click()
  await a.until('the refusal', async () => {
    await restore.click()
    return (await history.getByRole('alert').innerText()).includes('left out of sync')
  })
  expect(await a.read('Private/Diary.md')).toBe('# Typed. Diary.md\n')
  await a.press('Escape')
  await restore.waitFor({ state: 'detached' })
  await a.press('Escape')
  await history.waitFor({ state: 'detached' })
  await openSettings(a, 'Sync')
  await sync.getByRole('button', { name: /^Excluded Folders/ }).click()
  await sync.getByRole('button', { name: 'Remove Private' }).click()
  await closeSettings(a)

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
  await killDuring(a, 'deleteBlobVault', async () => {
    await first.getByRole('button', { name: /^Delete / }).click()
    await confirm(a)
  })
  expect(service.blobs.vaults()).toEqual([])
  await second.getByRole('button', { name: /^(Sync now|Try sync again)$/ }).click()
  await second.getByText('No vault is connected.').waitFor()
  // Nothing is left that would keep sync from beginning anew.
  const again = await openSettings(a, 'Sync')
  await again.getByRole('button', { name: 'Sync this vault' }).click()
  await a.page.getByRole('button', { name: 'Upload these files' }).waitFor()

  const account = await openSettings(b, 'Account')
  await killDuring(b, 'deleteAccount', async () => {
    await account.getByRole('button', { name: 'Delete account' }).click()
    await account.getByLabel('Type your email to confirm').fill(ACCOUNT.email)
    await account.getByRole('button', { name: 'Permanently delete' }).click()
  })
  const signedOut = await openSettings(b, 'Account')
  await signedOut.getByRole('button', { name: 'Sign in', exact: true }).waitFor()
  for (const device of [a, b]) {
    expect(notesOf(device).toSorted()).toEqual(NOTES)
    const connections = "SELECT value FROM preferences WHERE key = 'sync.vault_connections'"
    expect(await device.query(connections)).toEqual([{ value: '{}' }])
  }
}, 600_000)
