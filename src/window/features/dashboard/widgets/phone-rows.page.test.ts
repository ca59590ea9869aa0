import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('on a phone, a held row leads to renaming its note, and to deleting several', async () => {
  const names = ['One', 'Two', 'Three']
  const { files } = await bench.show('features/dashboard/widgets/phone-rows.fixture.tsx', {
    notes: Object.fromEntries(names.map((name) => [`${name}.md`, name])),
    props: { paths: names.map((name) => `/vault/${name}.md`) },
  })
  const { page } = bench
  const sheet = page.getByRole('dialog')
  const hold = async (name: string, action: string) => {
    await page.getByRole('button', { name }).hover()
    await page.mouse.down()
    await sheet.waitFor()
    await page.mouse.up()
    await sheet.getByRole('button', { name: action }).click()
  }
  const stored = () => [...files.keys()].filter((path) => path.endsWith('.md')).sort()

  await hold('One', 'Rename')
  await page.getByRole('textbox', { name: 'Rename note' }).fill('First')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'First' }).waitFor()

  await hold('First', 'Select multiple')
  await page.getByRole('button', { name: 'Two' }).click()
  await page.getByText('2 selected').waitFor()
  const question = page.getByRole('alertdialog')
  for (const answer of ['Cancel', 'Delete']) {
    await page.getByRole('button', { name: 'Delete', exact: true }).click()
    await question.getByText('2 notes will be moved to trash.').waitFor()
    expect(stored()).toEqual(['/vault/First.md', '/vault/Three.md', '/vault/Two.md'])
    await question.getByRole('button', { name: answer }).click()
    await question.waitFor({ state: 'detached' })
  }
  await expect.poll(stored).toEqual(['/vault/Three.md'])
})
