import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { openStoredFiles } from './sync-service/stored-notes.ts'
import { ACCOUNT, connect, setVaultPassword, signIn, signUp, unlock, untilSynced } from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

const NOTES = { 'Plan.md': 'Running water.\n', 'Garden/Beans.md': '# Beans\n\nWater them.\n', 'Garden/Peas.md': '' }

test('notes reach another device, and go on doing so after a restart', async () => {
  devices = await startDevices()
  const [a, b] = await Promise.all([devices.start({ notes: NOTES }), devices.start()])
  await signUp(a, devices.service)
  await setVaultPassword(a)
  expect(await connect(a)).toContain('3 local files to upload, 0 remote files to download, 0 identical.')
  await untilSynced(a)
  await signIn(b)
  await unlock(b)
  expect(await connect(b, 'My vault')).toContain('0 local files to upload, 3 remote files to download, 0 identical.')
  await untilSynced(b)
  for (const [name, text] of Object.entries(NOTES)) expect(await b.read(name)).toBe(text)

  await Promise.all([a.quit(), b.quit()])
  await Promise.all([a.launch(), b.launch()])
  await b.write('Tools.md', 'A spade.\n')
  await a.until('the new note', async () => (await a.read('Tools.md')) === 'A spade.\n')
  // Only the other engine uses these.
  expect(devices.service.sockets.count()).toBe(0)
  await a.openNote('Plan', 'Running water')
  // This engine keeps no old versions.
  await a.page.getByRole('button', { name: 'View options' }).click()
  await a.page.getByRole('menuitem', { name: 'Print' }).waitFor()
  expect(await a.page.getByRole('menuitem', { name: 'Version History' }).count()).toBe(0)

  // Packed once, after the first pass, and never sent.
  const backups = join(a.vault, '.yorv/backups')
  await expect.poll(() => readdirSync(backups)).toEqual([expect.stringMatching(/\.tar\.gz$/)])
  const packed = (name: string) => execFileSync('tar', ['-xzOf', join(backups, readdirSync(backups)[0]!), `./${name}`])
  for (const [name, text] of Object.entries(NOTES)) expect(packed(name).toString()).toBe(text)
  const stored = await openStoredFiles(devices.service.folder, ACCOUNT.vaultPassword)
  const sent = Object.entries({ ...NOTES, 'Tools.md': 'A spade.\n' }).map(([name, text]) => ({
    path: `/${name}`,
    text,
  }))
  expect(stored).toEqual(expect.arrayContaining(sent))
  expect(stored).toHaveLength(sent.length)
})
