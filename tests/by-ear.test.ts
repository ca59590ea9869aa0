import { afterAll, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterAll(() => yorv?.close())

const board = { type: 'yorv-brainstorm', version: 1, nodes: [], edges: [], viewport: { x: 0, y: 0, zoom: 1 } }

/** Reaches an entry of the tree by its name. */
async function reach(name: string) {
  await yorv.press('F6')
  await yorv.page.locator('[role="tree"]:focus').waitFor()
  await yorv.type(name)
  await yorv.page.locator('.reached', { hasText: name }).waitFor()
}

async function search(name: string) {
  await yorv.press('Control+o')
  await yorv.type(name)
  await yorv.page.getByRole('option', { name }).first().waitFor()
  await yorv.press('Enter')
}

/** What a screen reader says of the entries of the tree. */
async function describedEntries() {
  const session = await yorv.page.context().newCDPSession(yorv.page)
  const { nodes } = await session.send('Accessibility.getFullAXTree')
  await session.detach()
  const entries = nodes.filter(({ role }) => role?.value === 'treeitem')
  return Object.fromEntries(entries.map(({ name, description }) => [name?.value, description?.value]))
}

test('who uses only keys and hears the window gets where they want, and knows where that is', async () => {
  yorv = await Driver.start({
    notes: {
      'Alpha.md': 'first',
      'Beta.md': 'second',
      'Mind.brain': JSON.stringify(board),
      'Old.md': Buffer.from('caf\xe9', 'latin1'),
    },
  })
  const { page } = yorv
  const canvas = page.locator('[role="application"]:focus')
  await yorv.openNote('Alpha', 'first')

  // The text has the new name when it gets the focus, and a key that is held too long writes nothing.
  await reach('Beta')
  const heard = page.evaluate(
    () =>
      new Promise((resolve) =>
        addEventListener('focusin', ({ target }) => resolve((target as Element).ariaLabel), { once: true }),
      ),
  )
  while (!(await page.locator('.cm-content:focus', { hasText: 'second' }).count())) await page.keyboard.down('Enter')
  for (let repeat = 0; repeat < 5; repeat++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  expect(await heard).toBe('Beta')
  await yorv.type('heron ')
  await yorv.untilSaved('Beta.md', 'heron second')

  // A mind map takes the keys through every door, also when the tree had them before.
  await search('Mind')
  await canvas.waitFor()
  await yorv.press('F6', 'Shift+F6')
  await canvas.waitFor()
  await yorv.openNote('Alpha', 'first', { inNewTab: true })
  await yorv.press('Control+Tab')
  await canvas.waitFor()
  await yorv.press('Control+Tab')
  await yorv.untilWritingIn('first')
  await yorv.press('Control+w')
  await canvas.waitFor()

  await search('Old')
  await page.locator('.cm-content:focus', { hasText: 'café' }).waitFor()
  await yorv.type('au lait')
  await page.getByRole('status').filter({ hasText: 'This note can only be read here' }).waitFor()

  await yorv.protect(yorv.row('Beta'))
  await expect.poll(describedEntries).toMatchObject({ Alpha: undefined, Beta: 'locked' })
}, 200_000)
