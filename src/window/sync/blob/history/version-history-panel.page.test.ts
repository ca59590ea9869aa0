import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'
import type { HistoryFixtureProps } from './version-history-panel.fixture.tsx'

const bench = screenBench()

async function show(props: HistoryFixtureProps, blobId: string | null = 'blob') {
  const answers = { syncGetBlobId: async () => blobId }
  await bench.show('sync/blob/history/version-history-panel.fixture.tsx', { props, answers })
  const { page } = bench
  return {
    page,
    button: (name: string | RegExp) => page.getByRole('button', { name }),
    note: () => page.getByTestId('note').textContent(),
  }
}

const OLD = '# Garden\n\nPlant the beans in May.\nWater them daily.\n'
const NOW = OLD.replace('May', 'June')

test('a revision is compared with the editor, and restored once the service has the current text', async () => {
  const { page, button, note } = await show({ text: NOW, revisions: [NOW, OLD] })
  await button(/^v1/).click()
  await page.getByText('Plant the beans in June.').first().waitFor()
  const changed = page.locator('[data-diff-operation=delete], [data-diff-operation=insert]')
  expect(await changed.allTextContents()).toEqual(['3-Plant the beans in June.', '3+Plant the beans in May.'])
  expect(await accessibilityFaults(page)).toEqual([])

  await button('Restore this revision').click()
  await button('Restore revision').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await note()).toBe(OLD)
})

test.each<[string, Partial<HistoryFixtureProps>, string]>([
  ['without a connected folder', { canSync: false }, 'could not preserve the current version'],
  ['that is no text', { revisions: [0xff] }, 'is not UTF-8 text'],
])('a revision %s is not restored', async (_name, props, message) => {
  const { page, button, note } = await show({ text: NOW, revisions: [OLD], ...props })
  await button(/^v1/).click()
  if (!props.revisions) {
    await button('Restore this revision').click()
    await button('Restore revision').click()
  }
  await page.getByRole('alert').filter({ hasText: message }).waitFor()
  expect(await note()).toBe(NOW)
})

test('a note that was never synced this way says so', async () => {
  const { page } = await show({ text: NOW, revisions: [] }, null)
  await page.getByText('This note does not have synced version history yet.').waitFor()
})
