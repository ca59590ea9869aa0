import { afterEach, expect, test } from 'vitest'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { connect, setVaultPassword, signIn, signUp, unlock, untilSynced } from './sync-service/sync-steps.ts'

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
})
