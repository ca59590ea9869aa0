import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { readableWords } from './sync-service/stored-notes.ts'
import {
  ACCOUNT,
  closeSettings,
  confirmConnection,
  connectBlobDevices,
  openSettings,
  signIn,
  signUp,
} from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

/** The build with the engine that keeps a blob for each file. */
const isBlobBuild = true
const OLD_NOTE = Buffer.from('Stra\xDFe nach S\xFCden\n', 'latin1')

/** Names of the notes; copies of a conflict bear their time. */
const notesOf = ({ vault }: Driver) =>
  readdirSync(vault, { recursive: true })
    .map(String)
    .filter((path) => path.endsWith('.md') && !path.startsWith('.'))
    .sort()

test('two folders are joined with both versions of a note, and edits reach the open editor', async () => {
  devices = await startDevices()
  const [a, b] = await Promise.all([
    devices.start({ isBlobBuild, notes: { 'Plan.md': 'Sow\n\nReap\n', 'Day.md': 'Rain\n', 'Old.md': OLD_NOTE } }),
    devices.start({ isBlobBuild, notes: { 'Orchard/Own.md': 'Mine\n', 'Day.md': 'Sun\n' } }),
  ])
  await signUp(a, devices.service)
  const first = await openSettings(a, 'Sync')
  await first.getByRole('button', { name: 'Sync this vault' }).click()
  await confirmConnection(a, 'Upload these files')
  const { id } = devices.service.blobs.vaults()[0]!
  expect(devices.service.blobs.list(id)).toHaveLength(3)

  await signIn(b)
  const second = await openSettings(b, 'Sync')
  await second.getByRole('button', { name: 'Connect vault' }).click()
  await confirmConnection(b, 'Merge and keep both versions')
  await a.until('equal folders', async () => notesOf(a).length === 5 && `${notesOf(a)}` === `${notesOf(b)}`)
  expect(await b.readBytes('Old.md')).toEqual(OLD_NOTE)
  const days = notesOf(a).filter((path) => path.startsWith('Day'))
  expect((await Promise.all(days.map((path) => a.read(path)))).sort()).toEqual(['Rain\n', 'Sun\n'])

  await a.page.evaluate(() => window.appBridge!.clipboardWriteText('def greet(name):\n    return "hello " + name\n'))
  await closeSettings(b)
  await b.openNote('Plan', 'Reap')
  await a.write('Plan.md', 'Sow carrots\n\nReap\n')
  await b.untilWritingIn('Sow carrots')

  // The next edit arrives after the service has closed the line, and while somebody types.
  devices.service.sockets.closeAll()
  await b.press('Control+End')
  await a.write('Plan.md', 'Sow beans\n\nReap\n')
  let typed = ''
  const type = async () => {
    const word = `word${typed.length} `
    await b.page.keyboard.type(word, { delay: 15 })
    typed += word
  }
  // For a moment the old file is away and the new one not in place.
  const hasArrived = async () => (await b.read('Plan.md').catch(() => '')).includes('beans')
  while (!(await hasArrived())) await type()
  for (let count = 0; count < 10; count++) await type()
  for (const device of [a, b])
    await device.until('both edits', async () => {
      const text = await device.read('Plan.md')
      return text.trimEnd() === `Sow beans\n\nReap\n${typed}`.trimEnd()
    })
  expect(notesOf(b)).toHaveLength(5)
  await b.until(
    'the capture',
    async () => (await b.query("SELECT 1 FROM inbox_captures WHERE raw_input LIKE '%greet%'")).length > 0,
  )

  const secret = ['Orchard', 'Plan.md', 'carrots', 'def greet', 'fontSize']
  const words = [ACCOUNT.email, 'vault', ACCOUNT.password, ACCOUNT.vaultPassword, ...secret]
  expect(readableWords(devices.service.folder, words)).toEqual([ACCOUNT.email, 'vault'])
  // With one of these, others could write to the cloud vault while a device connects.
  const keys = devices.service
    .requests()
    .flatMap(({ headers }) => [headers['x-yorv-setup-batch'], headers['x-yorv-first-connect-execution']])
    .filter((key) => key !== undefined)
  expect(keys.length).toBeGreaterThan(0)
  for (const { data } of [a, b])
    for (const file of ['yorv.db', 'yorv.db-wal']) {
      const index = readFileSync(join(data, file), 'latin1')
      expect(keys.filter((key) => index.includes(key))).toEqual([])
    }
})

test('the status leads out of an expired session and a full storage', async () => {
  devices = await startDevices()
  const { service } = devices
  const yorv = await devices.start({
    isBlobBuild,
    notes: { 'Plan.md': 'Sow\n', 'Old.md': 'Old\n', 'Bees.md': 'Hive\n', 'Day.md': 'Sun\n' },
  })
  await connectBlobDevices([yorv], service)
  const settings = await openSettings(yorv, 'Sync')
  service.expireTokens()
  await settings.getByRole('button', { name: 'Sync now' }).click()
  await settings.getByText('Your session has expired.').waitFor()
  await closeSettings(yorv)
  await yorv.openNote('Plan', 'Sow')
  const status = yorv.page.getByTestId('sync-health-pill')
  await status.filter({ hasText: 'Sign in again to resume sync' }).click()
  await settings.getByRole('textbox', { name: 'Password', exact: true }).fill(ACCOUNT.password)
  await yorv.press('Enter')
  await settings.getByRole('heading', { name: 'Signed in' }).waitFor()
  await closeSettings(yorv)
  await status.filter({ hasText: 'Unlock Sync to continue' }).click()
  const unlock = settings.getByRole('button', { name: 'Unlock and sync' })
  await unlock.waitFor()
  // Also within a minute after the sync that has failed.
  expect(await unlock.isEnabled()).toBe(true)
  await unlock.click()
  await settings.getByLabel('Vault password', { exact: true }).fill(ACCOUNT.vaultPassword)
  await yorv.press('Enter')
  await status.filter({ hasText: /^Synced/ }).waitFor()
  await closeSettings(yorv)

  rmSync(join(yorv.vault, 'Old.md'))
  const { id } = service.blobs.vaults()[0]!
  const sent = () => service.blobs.list(id).filter(({ deletedAt }) => deletedAt === null)
  await yorv.until('the deletion', async () => sent().length === 3)
  service.play({ fault: { kind: 'refuse', status: 413, code: 'storage_quota_exceeded' }, endpoint: 'uploadBlob' })
  await yorv.write('New.md', 'New\n')
  await status.filter({ hasText: 'Cloud storage is full' }).click()
  await settings.getByRole('button', { name: 'Free space' }).click()
  await settings.getByRole('button', { name: 'Empty trash' }).click()
  await yorv.page.getByRole('button', { name: 'OK', exact: true }).click()
  await yorv.until('the new note', async () => sent().length === 4)
  await status.filter({ hasText: /^Synced/ }).waitFor()
})
