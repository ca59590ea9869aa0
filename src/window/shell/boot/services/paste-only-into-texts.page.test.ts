import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('the middle button pastes into texts, and nowhere by the way', async () => {
  await bench.show('shell/boot/services/paste-only-into-texts.fixture.tsx')
  const { page } = bench
  const results: Record<string, string | null> = {}
  for (const name of ['Plan', 'Words', 'Followed', 'Link', 'Picture']) {
    const before = (await page.getByRole('status').textContent())!.length
    await page.getByText(name, { exact: true }).click({ button: 'middle' })
    await expect.poll(async () => (await page.getByRole('status').textContent())!.length).toBeGreaterThan(before)
    results[name] = (await page.getByRole('status').textContent())!.slice(before).replace(/^, /, '')
  }
  await page.getByLabel('Field').click({ button: 'middle' })
  await page
    .getByRole('status')
    .getByText(/pasted$/)
    .waitFor()
  expect(results).toEqual({
    Plan: 'kept out, closed',
    Words: 'pasted',
    Followed: 'kept out',
    Link: 'kept out',
    Picture: 'kept out',
  })
})

test('a browser that pastes after the click is kept out as well, and still opens links', async () => {
  await bench.show('shell/boot/services/paste-only-into-texts.fixture.tsx')
  const { page } = bench
  await page.evaluate(() => {
    document.title = ''
    addEventListener('auxclick', (event) => (document.title += event.defaultPrevented ? 'kept out,' : 'free,'))
  })
  for (const name of ['Plan', 'Words', 'Followed', 'Link', 'Picture'])
    await page.getByText(name, { exact: true }).click({ button: 'middle' })
  await expect.poll(() => page.title()).toBe('kept out,free,kept out,free,kept out,')
})
