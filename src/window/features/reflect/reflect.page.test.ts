import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const noteOf = (day: string) => `/vault/Daily Notes - Yorv/${day}.md`

test('after midnight a new day begins, and the answer of yesterday stays in its note', async () => {
  const { page } = bench
  await page.clock.install({ time: new Date('2027-01-06T23:50') })
  const { files } = await bench.show('features/reflect/reflect-lens.tsx')
  const answer = page.getByRole('textbox', { name: 'Your reflection' })
  await answer.fill('A long evening')
  await page.getByRole('radio', { name: 'good' }).click()
  await page.clock.fastForward(5000)
  await expect.poll(() => files.get(noteOf('2027-01-06'))).toContain('A long evening')
  await answer.press('End')
  await page.clock.fastForward('07:00:00')
  await expect.poll(() => answer.inputValue()).toBe('')
  expect(await page.getByRole('radio', { name: 'good' }).getAttribute('aria-checked')).toBe('false')
  expect(await page.locator('[aria-current=date]').innerText()).toMatch(/^T/)

  // The cursor is still there.
  await page.keyboard.type('Up early')
  await page.clock.fastForward(5000)
  await expect.poll(() => files.get(noteOf('2027-01-07'))).toMatch(/\n\nUp early\n$/)
  expect(files.get(noteOf('2027-01-07'))).not.toContain('evening')
  expect(files.get(noteOf('2027-01-06'))).toMatch(/\n\nA long evening\n$/)
})
