import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

const password = 'correct horse'
let yorv: Driver
afterEach(() => yorv?.close())

const row = (name: string) => yorv.page.getByRole('treeitem', { name })

async function removePassword(name: string) {
  await row(name).click({ button: 'right' })
  await yorv.page.getByRole('menuitem', { name: 'Remove password protection...' }).click()
  await yorv.page.getByLabel('Password', { exact: true }).fill(password)
}

test('what is typed after a note was protected or locked reaches no other note', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old', 'Diary.md': 'dear', 'Secret/Zoo.md': 'apes' } })
  await yorv.openNote('Plan', 'old')
  await yorv.openNote('Diary', 'dear', { inNewTab: true })
  await yorv.protect(yorv.row('Diary'))
  await yorv.type('secret')

  await yorv.row('Diary').click({ button: 'middle' })
  await yorv.type(password)
  // The second Enter is no line of the note.
  await yorv.press('Enter', 'Enter')
  await yorv.untilWritingIn('dear')
  await yorv.chooseFor('Diary', 'Lock protected item')
  await yorv.type('secret')

  await removePassword('Diary')
  await yorv.press('Enter', 'Enter')
  await yorv.untilWritingIn('dear')
  await yorv.press('Control+End')
  await yorv.type('!')
  await yorv.untilSaved('Diary.md', 'dear!')

  await yorv.openNote('Zoo', 'apes', { inNewTab: true })
  await yorv.protect(row('Secret'))
  await yorv.type('secret')
  // A shortcut leads on to the other notes as ever.
  await yorv.press('Control+w')
  await yorv.untilWritingIn('old')
  await yorv.press('Control+End')
  await yorv.type('!')
  await yorv.untilSaved('Plan.md', 'old!')
  expect(await yorv.read('Diary.md')).toBe('dear!')
})

test('what has lost its password is not asked for one, even if the tree still shows it as locked', async () => {
  yorv = await Driver.start({ notes: { 'Secret/Zoo.md': 'apes' } })
  const { page } = yorv
  await yorv.protect(row('Secret'))
  await yorv.whileStalled(async () => {
    await removePassword('Secret')
    await yorv.press('Enter')
    await page.getByText('Protection removed').waitFor()
    await row('Secret').click()
  }, 'scan-vault')
  await yorv.openNote('Zoo', 'apes')
  expect(await page.getByRole('dialog').count()).toBe(0)
})
