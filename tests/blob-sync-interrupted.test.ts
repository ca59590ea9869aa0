import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { closeSettings, openSettings, startBlobPair } from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

/** While a file is replaced, nothing lies at its path. */
function textOf({ vault }: Driver, name: string): string {
  try {
    return readFileSync(join(vault, name), 'utf8')
  } catch {
    return ''
  }
}

test('after a power cut during a pull an edit is kept, and then sync, other vaults and the account work', async () => {
  devices = await startDevices()
  const { blobs } = devices.service
  const [a, b] = await startBlobPair(devices, { 'A plan.md': 'Sow\n' })
  const { id } = blobs.vaults()[0]!
  const other = join(b.folder, 'second')
  mkdirSync(other)
  writeFileSync(join(other, 'New.md'), 'kingfisher\n')
  await b.query("INSERT OR REPLACE INTO preferences VALUES ('recentVaults', ?) RETURNING key", [
    JSON.stringify([b.vault, other]),
  ])
  await openSettings(b, 'Sync')
  await b.page.getByRole('button', { name: 'Pause automatic sync' }).click()

  // Enough of them that the first one lies in the folder for a while before the pull is committed.
  const notes = Array.from({ length: 40 }, (_, index) => `Note ${index}.md`)
  await a.write('A plan.md', 'Sow carrots\n')
  for (const name of notes) await a.write(name, `${name}\n`)
  const isSent = () => blobs.list(id).length === 41 && blobs.list(id).some(({ version }) => version === 2)
  await a.until('the uploads', async () => isSent())
  await a.quit()

  await b.page.getByRole('button', { name: 'Sync now' }).click()
  while (!textOf(b, 'A plan.md').includes('carrots')) await nextTurn()
  await b.kill()
  await b.write('A plan.md', 'Sow beets\n')
  await b.launch()
  const settings = await openSettings(b, 'Sync')
  const review = settings.getByTestId('sync-recovery-reviews')
  const paths = review.getByRole('list', { name: 'Files to review' })
  await paths.waitFor()
  expect(await paths.innerText()).toBe('/A plan.md')
  await review.getByRole('button', { name: 'Keep what is there' }).click()
  await review.getByRole('status').waitFor()
  const recovered = join(b.vault, '.yorv/sync-recovered')
  const [run] = readdirSync(recovered)
  expect(readFileSync(join(recovered, run!, 'A plan.md.recovered'), 'utf8')).toBe('Sow\n')

  await settings.getByRole('button', { name: 'Resume automatic sync' }).click()
  await b.until('the other notes', async () => notes.every((name) => textOf(b, name)))
  const plans = () => readdirSync(b.vault).filter((name) => name.startsWith('A plan'))
  await b.until('both plans', async () => {
    const texts = plans().map((name) => textOf(b, name))
    return texts.toSorted().join('') === 'Sow beets\nSow carrots\n'
  })
  await b.until('the copy in the cloud', async () => blobs.list(id).length > 41)

  // A sync that begins while the menu is open would keep the vault open.
  await settings.getByRole('button', { name: 'Pause automatic sync' }).click()
  await settings.getByRole('button', { name: 'Resume automatic sync' }).waitFor()
  await closeSettings(b)
  await b.page.getByRole('button', { name: /^Switch vault/ }).click()
  await b.page.getByRole('menuitem', { name: 'second' }).click()
  await b.row('New').waitFor()
  const account = await openSettings(b, 'Account')
  await account.getByRole('button', { name: 'Sign out' }).click()
  await b.page.getByText('Your folders stop syncing.').waitFor()
  await b.page.getByRole('button', { name: 'OK', exact: true }).click()
  await account.getByRole('button', { name: 'Sign in', exact: true }).waitFor()
})
