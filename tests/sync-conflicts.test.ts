import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { sharePair, writeEarlier } from './shared-pair.ts'
import { closeSettings, openSettings, untilSynced } from './sync-service/sync-steps.ts'

const PLAN = 'Sow the carrots.\n\nMend the fence.\n'
const BEDS = '| Bed | Crop |\n| --- | --- |\n| one | carrots |\n| two | peas |\n'
const PDF = '.yorv/attachments/fence.pdf'

const startWith = sharePair()

const untilHolds = (device: Driver, name: string, text: string) =>
  device.until(`"${text}" in ${name}`, async () => (await device.read(name).catch(() => '')) === text)

test.each([
  { place: 'the text', note: 'Plan', text: PLAN, behind: 'fence.\n' },
  { place: 'a cell', note: 'Beds', text: BEDS, behind: 'peas' },
])('a change that arrives while the user types in $place takes no letter away, nor do other notes', async (one) => {
  const { note, text, behind } = one
  const name = `${note}.md`
  const { a, b } = await startWith({ [name]: text })
  await b.openNote(note, 'carrots')
  if (note === 'Beds') await b.page.getByRole('cell', { name: 'peas' }).click()
  await b.press(note === 'Beds' ? 'End' : 'Control+End')
  let typed = ''
  const type = async () => {
    const word = ` word${typed.length}`
    await b.page.keyboard.type(word, { delay: 15 })
    typed += word
  }
  await type()
  await writeEarlier(a, name, text.replace('carrots', 'beans'))
  // For a moment the old file is away and the new one not in place.
  const hasArrived = async () => (await b.read(name).catch(() => '')).includes('beans')
  while (!(await hasArrived())) await type()
  const others = Array.from({ length: 12 }, (_, index) => `Seeds for ${note} ${index}.md`)
  for (const other of others) await writeEarlier(a, other, `${other}\n`)
  while (!others.every((other) => existsSync(join(b.vault, other)))) await type()
  for (let count = 0; count < 5; count += 1) await type()
  const whole = text.replace('carrots', 'beans').replace(behind, behind + typed)
  await Promise.all([untilHolds(a, name, whole), untilHolds(b, name, whole)])
  const copies = (await readdir(b.vault)).filter((other) => other.startsWith(note) && other !== name)
  expect(copies).toEqual([])
})

test('changes made apart are merged, or both kept as the user chooses', async () => {
  const { a, b, requests } = await startWith({ 'Trip.md': PLAN, [PDF]: 'old' })
  /** Changes files on the first device, and waits until they are sent. */
  const publish = async (files: Record<string, string>) => {
    const publications = () => requests().filter(({ endpoint }) => endpoint === 'publish').length
    const wanted = publications() + Object.keys(files).length
    for (const [name, text] of Object.entries(files)) await writeEarlier(a, name, text)
    await a.until('the changes', async () => publications() >= wanted)
    await untilAtRest(a)
  }
  /** A file may be in place a moment before that is recorded. If it were changed then, the user would be asked. */
  const untilAtRest = async (device: Driver) => {
    await openSettings(device, 'Sync')
    await untilSynced(device)
    await closeSettings(device)
  }
  await untilAtRest(b)
  await b.quit()
  await writeEarlier(b, 'Trip.md', PLAN.replace('Sow', 'Raise'))
  await publish({ 'Trip.md': PLAN.replace('fence', 'gate') })
  await b.launch()
  const merged = PLAN.replace('Sow', 'Raise').replace('fence', 'gate')
  await Promise.all([untilHolds(a, 'Trip.md', merged), untilHolds(b, 'Trip.md', merged)])

  await untilAtRest(b)
  await b.quit()
  await writeEarlier(b, 'Trip.md', merged.replace('Raise', 'Rake'))
  await writeEarlier(b, PDF, 'oak')
  await publish({ 'Trip.md': merged.replace('Raise', 'Weed'), [PDF]: 'pine' })
  await a.openNote('Trip', 'Weed')
  await b.launch()
  const settings = await openSettings(b, 'Sync')
  await expect.poll(() => settings.getByTestId('foundation-sync-status').innerText()).toBe('2 sync conflicts')
  await settings.getByRole('button', { name: /^Conflict Center/ }).click()
  for (const left of [1, 0]) {
    await settings.getByRole('button', { name: 'Keep both' }).click()
    await expect
      .poll(() => settings.getByRole('list', { name: 'Conflicts on this page' }).getByRole('button').count())
      .toBe(left)
    if (left) await settings.getByRole('list', { name: 'Conflicts on this page' }).getByRole('button').click()
  }
  // The user of the other device learns where the words are that have left the open note.
  await a.page.getByText('Both versions were kept. The other one is "Trip (kept copy').waitFor()
  await a.page.getByRole('button', { name: 'Open', exact: true }).click()
  await a.untilWritingIn('Weed')
  for (const device of [a, b]) {
    await device.until('all versions', async () => {
      const texts = await textsOf(device)
      return ['Rake', 'Weed', 'oak', 'pine'].every((word) => texts.some((text) => text.includes(word)))
    })
  }
  expect(await textsOf(a)).toEqual(await textsOf(b))
  expect(await b.read('Trip.md')).toContain('Rake')
})

/** Returns the texts of all notes and attachments. */
async function textsOf(device: Driver): Promise<string[]> {
  const names = await readdir(device.vault)
  const attachments = await readdir(join(device.vault, '.yorv/attachments'))
  const files = [
    ...names.filter((name) => name.endsWith('.md')),
    ...attachments.map((name) => `.yorv/attachments/${name}`),
  ]
  return Promise.all(files.toSorted().map((name) => device.read(name)))
}
