import { expect, test } from 'vitest'
import type { RuntimeDatabase } from '#core/runtime/index.ts'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench, type ScreenWorld } from '#tests/screen-bench/index.ts'
import { AMBIENT_CAPTURE_DEFAULTS } from '../capture-settings.ts'
import { classifyCapture } from '../classify-capture.ts'
import { storeInboxCapture } from '../inbox-capture-store.ts'

const bench = screenBench()
const OPTIONS = { ...AMBIENT_CAPTURE_DEFAULTS, settings: AMBIENT_CAPTURE_DEFAULTS }

const answers = { broadcastInboxCapturesChanged: async () => {} }

async function capture({ index, send }: ScreenWorld, ...texts: string[]) {
  const run = async (sql: string, params = []) =>
    index
      .getDb()
      .prepare(sql)
      .run(...params)
  for (const text of texts)
    await storeInboxCapture(classifyCapture(text, 'clipboard', OPTIONS)!, { run } as unknown as RuntimeDatabase)
  send('onInboxCapturesChanged')
}

test('the keyboard stays among the captures when one of them is deleted or used', async () => {
  const world = await bench.show('features/inbox/lens/lens.fixture.tsx', { answers })
  await capture(world, ...['sail', 'rope', 'gate', 'deck'].map((part) => `Call the harbour about the new ${part}`))
  const { page } = bench
  const cards = page.getByRole('article')
  const titles = () => cards.getByRole('heading').allInnerTexts()
  await expect.poll(async () => (await titles()).length).toBe(4)
  const order = await titles()
  const focused = () =>
    page.evaluate(() => {
      const { activeElement } = document
      return [activeElement!.closest('article')?.querySelector('h3')!.textContent, activeElement!.textContent]
    })
  await cards.nth(1).getByRole('button', { name: 'More actions' }).focus()
  await page.keyboard.press('Enter')
  await page.getByRole('menu').waitFor()
  await page.keyboard.type('Del')
  await page.keyboard.press('Enter')
  await page.getByRole('alertdialog').waitFor()
  await page.keyboard.press('Tab')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).focus()
  await page.keyboard.press('Enter')
  await expect.poll(() => cards.count()).toBe(3)
  await expect.poll(focused).toEqual([order[2], ''])

  await page.keyboard.press('Shift+Tab')
  await cards.nth(1).getByRole('button', { name: 'Make task' }).focus()
  await page.keyboard.press('Enter')
  await cards.nth(1).getByRole('button', { name: 'Task added', disabled: true }).waitFor()
  expect(await focused()).toEqual([order[2], 'Task added'])
  await expect.poll(() => cards.count()).toBe(2)
  expect((await focused())[0]).toBe(order[3])
})

test('captures are searched, filtered and used once', async () => {
  const opened: string[] = []
  const world = await bench.show('features/inbox/lens/lens.fixture.tsx', {
    answers: {
      ...answers,
      openExternal: async (url) => {
        opened.push(url)
        return false
      },
    },
  })
  const { page } = bench
  await page.getByText('Copy a URL, text, or code snippet to add it here.').waitFor()
  await capture(
    world,
    'Call the harbour about the new sail',
    '# How long to row\ndef row(hours):\n    return hours * 4\n\nprint(row(2))',
    'Images/boat.png',
    '/elsewhere/big-plan.pdf',
  )

  const cards = page.getByRole('article')
  const card = (title: string) => cards.filter({ has: page.getByRole('heading', { name: title }) })
  await expect.poll(() => cards.count()).toBe(4)
  expect(await accessibilityFaults(page)).toEqual([])

  const search = page.getByRole('searchbox')
  await search.fill(' ELSEWHERE ')
  await expect.poll(() => cards.count()).toBe(1)
  await search.fill('nowhere')
  await page.getByText('No captures match that search.').waitFor()
  await search.fill('')
  for (const name of ['URLs', 'Text', 'Code', 'Images', 'PDFs']) await page.getByRole('button', { name }).click()
  await page.getByText('No captures match those filters.').waitFor()
  for (const name of ['Text', 'PDFs']) await page.getByRole('button', { name }).click()
  await expect.poll(() => cards.count()).toBe(2)

  // A refusal is no success.
  await card('big plan').getByRole('button', { name: 'Preview' }).click()
  await page.getByText('Could not open source').waitFor()
  expect(opened).toEqual(['file:///elsewhere/big-plan.pdf'])

  const sail = card('Call the harbour')
  await sail.getByRole('button', { name: 'Make task' }).click()
  await sail.getByRole('button', { name: 'Task added', disabled: true }).waitFor()
  await search.hover()
  await sail.waitFor({ state: 'detached' })
  expect([...world.files.values()].join().match(/- \[ \] Review text capture: Call the harbour/g)).toHaveLength(1)
  await page.getByRole('button', { name: 'All captures' }).click()
  await sail.getByRole('button', { name: 'Make note', disabled: true }).waitFor()
})

test('no card moves under the pointer while one after the other is used', async () => {
  const world = await bench.show('features/inbox/lens/lens.fixture.tsx', { answers })
  const { page } = bench
  await capture(world, ...['sail', 'rope', 'gate'].map((part) => `Call the harbour about the new ${part}`))
  const titles = () => page.getByRole('article').getByRole('heading').allInnerTexts()
  await expect.poll(async () => (await titles()).length).toBe(3)
  const order = await titles()
  await page.clock.install()
  for (const at of [0, 1]) {
    const card = page.getByRole('article').nth(at)
    await card.getByRole('button', { name: 'Make task' }).click()
    await card.getByRole('button', { name: 'Task added', disabled: true }).waitFor()
    await page.clock.fastForward(5000)
  }
  expect(await titles()).toEqual(order)
  await page.getByRole('searchbox').hover()
  await expect.poll(titles).toEqual(order.slice(2))
})
