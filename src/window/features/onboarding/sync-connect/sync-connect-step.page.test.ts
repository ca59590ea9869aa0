import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const FIXTURE = 'features/onboarding/sync-connect/sync-connect-step.fixture.tsx'

test('a cloud vault is chosen and unlocked, and what went wrong is told', async () => {
  await bench.show(FIXTURE, { props: { isPending: false } })
  const { page } = bench
  await page.getByRole('button', { name: 'Garden 1 file' }).click()
  const password = page.getByRole('textbox', { name: 'Vault password' })
  await password.fill('nine red lanterns')
  await password.press('Enter')
  await page.getByRole('alert').getByText('Wrong vault password. Please try again.').waitFor()
  expect(await password.inputValue()).toBe('nine red lanterns')
  await password.fill('nine green lanterns')
  await page.getByRole('button', { name: 'Unlock & sync' }).click()
  await page.getByRole('alert').getByText('Choose a folder before connecting sync.').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
})

test('a first sync that was cut off goes on from the wizard', async () => {
  await bench.show(FIXTURE, { props: { isPending: true } })
  const { page } = bench
  await page.getByText('Downloading "Garden" to this device...').waitFor()
  expect(await page.getByRole('button', { name: 'Back' }).count()).toBe(0)
  await page.getByRole('dialog', { name: 'Initial sync needs recovery' }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: 'Resume safely' }).click()
  await page.getByRole('dialog', { name: 'Sync is now on' }).getByRole('button', { name: 'Done' }).click()
  await page.getByText('resume,done /vault').waitFor()
})
