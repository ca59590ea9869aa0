import { onTestFinished, test } from 'vitest'
import { Driver } from './driver.ts'

test('the menu of a note corrects the word that was clicked, though the click shows the marks of its line', async () => {
  const yorv = await Driver.start({ notes: { 'Trip.md': 'wrold\n\nwrold **wrold**\n' } })
  onTestFinished(() => yorv.close())
  const { page } = yorv
  await yorv.openNote('Trip', 'wrold')
  await page.getByText('wrold', { exact: true }).last().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'world', exact: true }).click()
  await yorv.untilSaved('Trip.md', 'wrold\n\nwrold **world**\n')
})
