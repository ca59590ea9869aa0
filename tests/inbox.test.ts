import { readdir } from 'node:fs/promises'
import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

test('what is copied becomes a card, and the card a note, a task or a card on a board', async () => {
  yorv = await Driver.start({ notes: { 'Inbox/Idea.md': '' } })
  const { page } = yorv
  const copy = (text: string) => page.evaluate((copied) => window.appBridge!.clipboardWriteText(copied), text)
  const cards = page.getByRole('article')
  const card = (title: string) => cards.filter({ has: page.getByRole('heading', { name: title }) })
  const choose = async (title: string, action: string) => {
    await card(title).getByRole('button', { name: 'More actions' }).click()
    await page.getByRole('menuitem', { name: action }).click()
  }
  const openInbox = async () => {
    await yorv.press('Control+j')
    await page.getByRole('tab', { name: 'Inbox' }).click()
  }
  await openInbox()
  await page.getByText('Copy a URL, text, or code snippet to add it here.').waitFor()

  await copy('https://quiet-rooms.invalid/papers/big-plan.pdf')
  await card('big plan').waitFor()
  await copy('def greet(name):\n    return "hello " + name\n\nprint(greet("Ann"))')
  await card('Python code snippet').waitFor()

  await choose('Python code snippet', 'Add to Brainstorm')
  // The board is saved before it is shown.
  await page.locator('[data-brainstorm-node-id]', { hasText: 'def greet' }).waitFor()
  expect(await yorv.read('Brainstorms/Mind.brain')).toContain('def greet')
  await openInbox()
  await choose('big plan', 'Make task')
  // While the pointer is among the cards, none of them leaves.
  await page.getByRole('tab', { name: 'Inbox' }).hover()
  await card('big plan').waitFor({ state: 'detached' })
  const [task] = await yorv.query('SELECT text FROM action_items')
  expect(task?.text).toContain('https://quiet-rooms.invalid/papers/big-plan.pdf')

  await card('Python code snippet').getByRole('button', { name: 'Make note' }).click()
  await yorv.untilWritingIn('Python code snippet')
  expect(await yorv.read('Inbox/Python code snippet.md')).toContain('\n```python\ndef greet(name):')
  await openInbox()
  await page.getByRole('button', { name: 'All captures' }).click()
  await choose('Python code snippet', 'Delete')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await expect.poll(() => cards.count()).toBe(1)
})

test('a quick capture has one note, however its card is used', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old' } })
  const { page } = yorv
  await yorv.press('Control+Shift+N')
  await page.getByRole('textbox', { name: 'Text' }).fill('Call the harbour about the sail')
  await yorv.press('Control+Enter')
  await yorv.row('Call the harbour about the sail').waitFor()
  await yorv.chooseFor('Call the harbour about the sail', 'Rename')
  await page.getByRole('tree').getByRole('textbox').fill('Sail')
  await yorv.press('Enter')
  await yorv.row('Sail').waitFor()
  await yorv.press('Control+j')
  await page.getByRole('tab', { name: 'Inbox' }).click()
  await page.getByRole('article').getByRole('button', { name: 'Make note' }).click()
  await yorv.untilWritingIn('Call the harbour about the sail')
  expect((await readdir(yorv.vault)).filter((name) => name.endsWith('.md'))).toEqual(['Plan.md', 'Sail.md'])
})
