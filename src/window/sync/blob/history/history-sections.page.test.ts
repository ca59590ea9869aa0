import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'
import type { SectionsFixtureProps } from './history-sections.fixture.tsx'

const bench = screenBench()

const RUN: SectionsFixtureProps['activity'][number] = {
  id: 'entry',
  runId: 'run-1234567890',
  kind: 'run',
  outcome: 'warning',
  endpointKind: 'active',
  trigger: 'manual',
  uploaded: 2,
  downloaded: 0,
  deleted: 1,
  autoMerged: 0,
  failed: 0,
  conflicts: 1,
  pendingDeletionDecisions: 3,
  occurrenceCount: 1,
  recoveryStatus: null,
}

test('the activity log leads to the trash, from which a deleted note comes back', async () => {
  const props = { activity: [{ ...RUN, createdAt: Date.now() }], trash: ['/Garden/Beans.md', '/Old.md', null] }
  const answers = { showConfirmDialog: async () => 1 }
  await bench.show('sync/blob/history/history-sections.fixture.tsx', { props, answers })
  const { page } = bench
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  await button(/^Activity Log/).click()
  await page.getByText('Current connection · manual · just now · run 34567890').waitFor()
  const reviews = await page.getByRole('region', { name: 'Sync activity' }).getByRole('button').allTextContents()
  expect(reviews).toEqual(['Review conflicts', 'Review deletion choices', 'Open Trash'])

  await button('Open Trash').click()
  await button(/^Trash.*3 items · 4.0 KB/).waitFor()
  await page.getByText('1 item could not be decrypted on this device.').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  const restore = page.getByRole('listitem').filter({ hasText: 'Beans.md' }).getByRole('button', { name: 'Restore' })
  await restore.click()
  await page.getByRole('alert').waitFor()
  await restore.click()
  await page.getByText('/Garden/Beans.md').waitFor({ state: 'detached' })
  await page.getByText('/Old.md').waitFor()

  // Each opening asks the service, which still lists the note here.
  await button(/^Trash/).click()
  await button(/^Trash/).click()
  await page.getByText('/Garden/Beans.md').waitFor()
})
