import { expect, test } from 'vitest'
import type { RuntimeDatabase } from '#core/runtime/index.ts'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'
import { AMBIENT_CAPTURE_DEFAULTS } from '../capture-settings.ts'
import { classifyCapture } from '../classify-capture.ts'
import { storeInboxCapture } from '../inbox-capture-store.ts'

const bench = screenBench()
const OPTIONS = { ...AMBIENT_CAPTURE_DEFAULTS, settings: AMBIENT_CAPTURE_DEFAULTS }

test('captures are searched, filtered and used once', async () => {
  const opened: string[] = []
  const { index, send, files } = await bench.show('features/inbox/lens/lens.fixture.tsx', {
    answers: {
      broadcastInboxCapturesChanged: async () => {},
      openExternal: async (url) => {
        opened.push(url)
        return false
      },
    },
  })
  const { page } = bench
  await page.getByText('Copy a URL, text, or code snippet to add it here.').waitFor()
  const run = async (sql: string, params = []) =>
    index
      .getDb()
      .prepare(sql)
      .run(...params)
  for (const text of [
    'Call the harbour about the new sail',
    '# How long to row\ndef row(hours):\n    return hours * 4\n\nprint(row(2))',
    'Images/boat.png',
    '/elsewhere/big-plan.pdf',
  ])
    await storeInboxCapture(classifyCapture(text, 'clipboard', OPTIONS)!, { run } as unknown as RuntimeDatabase)
  send('onInboxCapturesChanged')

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
  await sail.waitFor({ state: 'detached' })
  expect([...files.values()].join().match(/- \[ \] Review text capture/g)).toHaveLength(1)
  await page.getByRole('button', { name: 'All captures' }).click()
  await sail.getByRole('button', { name: 'Make note', disabled: true }).waitFor()
})
