import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'
import type { PanelFixtureProps } from './foundation-sync-panel.fixture.tsx'

const bench = screenBench()

async function show(props: PanelFixtureProps) {
  await bench.show('sync/screens/panel/foundation-sync-panel.fixture.tsx', { props })
  const { page } = bench
  return {
    page,
    button: (name: string | RegExp) => page.getByRole('button', { name, exact: true }),
    asked: async () => (await page.locator('output').textContent())!.split('\n').filter(Boolean),
  }
}

const BINDING = { binding: { bindingId: 'binding-1' } } as never

const PREVIEW = {
  remoteName: 'My vault',
  local: { files: 3 },
  remote: { files: 0 },
  counts: { local_only: 3, remote_only: 0, identical: 0, collision: 1, remote_deleted: 1 },
  issues: [
    { code: 'path_alias', path: '/garden', spellings: { here: '/Garden', there: '/garden' } },
    { code: 'path_alias', path: '/Garden/Peas.md', spellings: { here: '/Garden/Peas.md', there: '/garden/Peas.md' } },
  ],
  approvable: false,
} as never

const version = (id: string, labels: string[], more: object = {}) => ({
  id,
  labels,
  path: 'Plan.md',
  bytes: 20_000,
  deleted: false,
  plaintext: null,
  previewLoaded: true,
  previewTruncated: false,
  ...more,
})

const review = (versions: ReturnType<typeof version>[], more = {}) =>
  ({
    ...more,
    caseId: 'case-1',
    token: 'token-1',
    path: 'Plan.md',
    localVersionId: 'local',
    remoteRevision: 7,
    versions,
  }) as never

test('a folder is connected only after its preview allows it', async () => {
  const vaults = [{ id: 'old', name: 'Old notes', engine: 'legacy', epoch: null }] as never
  const status = { state: 'ready', vaults, catalogueLoaded: true } as const
  const { page, button, asked } = await show({ status: { ...status, preview: PREVIEW } })
  await page.getByText('No new-format cloud vaults yet.').waitFor()
  await page.getByText('Older cloud vaults are preserved.').waitFor()
  await page.getByText('3 local files to upload, 0 remote files to download, 0 identical.').waitFor()
  await page.getByText('2 differences will be preserved for review.').waitFor()
  await page.getByText('“Garden” is spelled “garden” in the cloud vault. Rename it here').waitFor()
  expect(await page.getByText('Peas').count()).toBe(0)
  expect(await button('Connect and sync').isDisabled()).toBe(true)
  await page.getByRole('textbox', { name: 'Cloud vault name' }).fill('  ')
  expect(await button('Preview connection').isDisabled()).toBe(true)
  await page.getByRole('textbox', { name: 'Cloud vault name' }).fill(' Notes ')
  await button('Preview connection').click()
  expect(await asked()).toEqual([expect.stringMatching(/^preview \[\{"kind":"new".*"name":"Notes"\}\}\]$/)])
  expect(await accessibilityFaults(page)).toEqual([])
})

test('a connection that files overtook is compared again, or given up', async () => {
  const { button, asked, page } = await show({
    status: { state: 'error', error: 'local-changed', binding: BINDING, prepared: true },
  })
  await button('Review updated connection').click()
  expect([await button('Resume connection').count(), await button('Retry').count()]).toEqual([0, 0])
  await button('Stop syncing this folder').click()
  await button('Stop syncing').click()
  expect(await asked()).toEqual(['reviewPrepared []', 'disconnect []'])
  expect(await page.getByTestId('foundation-stop-sync').count()).toBe(0)
})

test('a connection of another account is in the way until it is ended', async () => {
  const { button, page } = await show({ status: { state: 'ready', obstacle: BINDING, catalogueLoaded: true } })
  await page.getByText('This folder is still connected').waitFor()
  expect(await page.getByText('Create a cloud vault').count()).toBe(0)
  await button('Stop syncing this folder').click()
  await page.getByText('You can connect this folder again later.').waitFor()
})

test('a version can be chosen once its content was shown', async () => {
  const versions = [
    version('local', ['This device'], { previewStart: 9000 }),
    version('remote', ['Remote version 7'], { previewStart: 9000, previewTruncated: true }),
    version('older', ['Remote version 5'], { previewLoaded: false }),
  ]
  const { page, button, asked } = await show({
    status: {
      state: 'attention',
      binding: BINDING,
      conflicts: 3,
      reviews: [review(versions)],
      reviewFailure: 'review-changed',
    },
    texts: { local: 'Water the beans.', remote: 'Water the peas.' },
  })
  await button('Conflict Center (3)').waitFor()
  await page.getByText('… Water the beans.').waitFor()
  await page.getByText('Your choice was not applied').waitFor()
  await page.getByText('Preview shortened.').waitFor()
  await page.getByText('Other preserved versions (1)').click()
  expect(await button('Use this version').nth(2).isDisabled()).toBe(true)
  await button('Preview this version').click()
  await button('Keep both').click()
  await button('Use this version').nth(1).click()
  expect(await asked()).toEqual([
    'reviewVersion ["older"]',
    'resolve [{"kind":"keep_both","primaryVersionId":"local","copyVersionId":"remote"}]',
    'resolve [{"kind":"version","versionId":"remote"}]',
  ])
  await button('Stop syncing this folder').click()
  await page.getByText('3 unresolved conflicts will no longer be shown').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
})

test('a deletion and a change can not both be kept', async () => {
  const versions = [version('local', ['This device'], { deleted: true }), version('remote', ['Remote version 7'])]
  const reviews = [review(versions, { replacedBy: 'locked' })]
  const { page, button } = await show({ status: { binding: BINDING, conflicts: 1, reviews } })
  await page.getByText('Deleted', { exact: true }).waitFor()
  await page.getByText('This note was protected with a password').waitFor()
  expect(await button('Keep both').count()).toBe(0)
})

test('a password can be typed anew while the one before is still being checked', async () => {
  const { page } = await show({ session: 'locked', status: { state: 'locked' } })
  const field = page.getByRole('textbox', { name: 'Encryption password' })
  await field.fill('nine red lanterns')
  await field.press('Enter')
  await page.keyboard.type('nine green')
  expect(await field.inputValue()).toBe('nine green')
})

test.each<[string, PanelFixtureProps]>([
  ['Unlock', { session: 'locked', status: { state: 'locked' } }],
  ['Set password & connect', { session: 'new', status: { state: 'locked' } }],
  ['Sign in to your account', { session: 'signed-out', status: { state: 'signed_out' } }],
])('"%s" leads on', async (name, props) => {
  const { page, button } = await show(props)
  await button(name).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
})

test('a password is typed again without a pause, though it differs until its last letter', async () => {
  const { page, button } = await show({ session: 'new', status: { state: 'locked' } })
  await page.getByLabel('Vault password', { exact: true }).fill('nine')
  await page.getByLabel('Confirm vault password').click()
  await page.keyboard.type('nin')
  await page.getByText('Passwords do not match.').waitFor()
  await page.keyboard.type('e')
  await expect.poll(() => button('Set password & connect').isEnabled()).toBe(true)
})
