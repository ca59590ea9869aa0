import { readdirSync } from 'node:fs'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { closeSettings, confirmConnection, openSettings, signIn, signUp } from './sync-service/sync-steps.ts'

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
    devices.start({ isBlobBuild, notes: { 'Own.md': 'Mine\n', 'Day.md': 'Sun\n' } }),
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
})
