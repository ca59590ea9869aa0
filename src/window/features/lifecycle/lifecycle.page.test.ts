import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test.each(['desk', 'terminal'])('a note leaves the list of the theme "%s" from where it was', async (theme) => {
  const { page } = bench
  await bench.show('features/lifecycle/lifecycle.fixture.tsx', {
    notes: { 'Boats.md': '', 'Ropes.md': '', 'Sails.md': '' },
    settings: { 'appearance.appTheme': theme, 'files.confirmDelete': false },
  })
  const names = () => page.locator('main li').evaluateAll((items) => items.map(({ textContent }) => textContent))
  await expect.poll(async () => (await names()).length).toBe(3)
  expect(await accessibilityFaults(page)).toEqual([])

  const [first, , third] = await names()
  // The note fades only for a moment, which a busy test would miss.
  const fading = page.evaluate(
    () =>
      new Promise((resolve) => {
        const look = () => {
          const items = [...document.querySelectorAll('main li')]
          if (items.some((item) => item.matches('[inert]'))) resolve(items.map((item) => item.matches('[inert]')))
        }
        new MutationObserver(look).observe(document.body, { subtree: true, childList: true, attributes: true })
      }),
  )
  await page.locator('main li').nth(1).hover()
  await page
    .locator('main li')
    .nth(1)
    .getByRole('button', { name: /^Delete/ })
    // The second press of a double click must not delete the next note.
    .dblclick({ delay: 100 })
  expect(await fading).toEqual([false, true, false])
  await expect.poll(names).toEqual([first, third])
})

test('without a trash, notes are deleted only after a question', async () => {
  const { page } = bench
  const asked: string[] = []
  const answers = [0, 1]
  const { files } = await bench.show('features/lifecycle/lifecycle.fixture.tsx', {
    notes: { 'Boats.md': '', 'Ropes.md': '' },
    settings: { 'files.trashInsteadOfDelete': false },
    answers: {
      async showConfirmDialog({ message }) {
        asked.push(message)
        return answers.shift()!
      },
    },
  })
  // The user wanted no more questions while there was a trash.
  await page.evaluate(() => localStorage.setItem('yorv-skip-delete-confirm', 'true'))
  const first = page.locator('main li').first()
  await first.hover()
  await first.getByRole('button', { name: /^Delete/ }).click()
  const question = page.getByRole('alertdialog')
  await question.getByText('permanently').waitFor()
  expect(await question.getByRole('checkbox').count()).toBe(0)
  await question.getByRole('button', { name: 'Cancel' }).click()
  await first.click({ modifiers: ['Control'] })
  await page.keyboard.press('Control+a')
  const bar = page.getByRole('toolbar', { name: 'Selected notes' })
  await bar.getByRole('button', { name: 'Delete' }).click()
  await expect
    .poll(() => asked)
    .toEqual(['Are you sure you want to delete 2 items permanently? These are "Boats.md" and "Ropes.md".'])
  expect(await page.locator('main li').count()).toBe(2)
  await bar.getByRole('button', { name: 'Delete' }).click()
  await expect.poll(() => page.locator('main li').count()).toBe(0)
  expect([...files.keys()].filter((path) => path.endsWith('.md'))).toEqual([])
})
