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
