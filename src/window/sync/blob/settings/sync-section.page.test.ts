import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'
import type { SyncSectionFixtureProps } from './sync-section.fixture.tsx'

const bench = screenBench()
const KEY = { 0: 1 }
const ENDPOINT = { localVaultPath: '/vault', remoteVaultId: 'vault-1' }
const VAULTS = [{ id: 'vault-1', name: 'Garden', fileCount: 12, sizeBytes: 1536 }]
const CONNECTED = { vaultConnections: { '/vault': 'vault-1' }, remoteVaults: VAULTS }

async function show(props: SyncSectionFixtureProps, answers = {}) {
  const world = await bench.show('sync/blob/settings/sync-section.fixture.tsx', {
    props,
    answers: { syncListRecoveryReviews: async () => [], ...answers },
  })
  const { page } = bench
  return {
    world,
    page,
    button: (name: string | RegExp) => page.getByRole('button', { name, exact: true }),
    asked: async () => (await page.locator('output').textContent())!.split('\n').filter(Boolean),
  }
}

test('connecting waits for the vault password, and a wrong one connects nothing', async () => {
  const session = { email: 'ada@example.com', vaultKey: null, wrappedVaultKey: KEY }
  const { page, button, asked } = await show({
    state: { remoteVaults: VAULTS, session },
    rejects: { unlockWithEncryptionPassword: 'auth tag' },
  })
  await button('Connect Garden').click()
  await page.getByLabel('Vault password', { exact: true }).fill('nine red lanterns')
  await button('Unlock & connect').click()
  await page.getByRole('alert').getByText('Wrong vault password. Please try again.').waitFor()
  expect(await asked()).toEqual(['unlockWithEncryptionPassword ["nine red lanterns"]'])
  expect(await accessibilityFaults(page)).toEqual([])
})

test('the open folder becomes a new cloud vault, and another is deleted after a question', async () => {
  const { button, asked, world } = await show({ state: { remoteVaults: VAULTS } })
  await button('Sync this vault').click()
  await expect.poll(asked).toEqual(['createRemoteVault ["vault"]'])
  world.bridge.showConfirmDialog = async () => 1
  await button('Delete Garden').click()
  await expect.poll(asked).toContain('deleteRemoteVault ["vault-1"]')
})

test('the last run names the files that it could not sync', async () => {
  const none = { downloaded: [], locallyDeleted: [], uploaded: [], deleted: [], conflicts: [] }
  const lastSyncResult = {
    ok: true,
    pull: { ...none, failed: [{ path: '<blob:1234>', code: 'unknown' }] },
    push: { ...none, failed: [{ path: '/Garden/Beans.md', action: 'update', code: 'conflict' }] },
    conflictsResolved: [],
    autoMerged: [],
    deletionDecisions: { converged: true },
  }
  const { page } = await show({ state: { ...CONNECTED, lastSyncResult } as never })
  await page.getByText('2 failures - will retry next sync').waitFor()
  const names = page.getByTestId('blob-sync-status').getByRole('listitem')
  expect(await names.allTextContents()).toEqual(['A file with an unreadable name', '/Garden/Beans.md'])
})

test('what is changed while the change before is still being stored stays, too', async () => {
  const { page, button, world } = await show({ state: CONNECTED })
  const stored = async (key: string) => {
    const [row] = await world.bridge.runtimeDbQuery('SELECT value FROM preferences WHERE key = ?', [key])
    return row?.value
  }
  const { runtimeDbRun } = world.bridge
  const field = page.getByRole('textbox', { name: 'Folder name' })
  await button(/^Excluded Folders/).click()
  await field.fill('Old')
  await field.press('Enter')
  await button('Remove Old').waitFor()

  let store = () => {}
  const isStoring = new Promise<void>((resolve) => (store = resolve))
  world.bridge.runtimeDbRun = async (...given) => {
    await isStoring
    return runtimeDbRun(...given)
  }
  await button('Remove Old').click()
  await field.click()
  await page.keyboard.type('Templates')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Arch')
  for (const name of ['Sync images', 'Sync audio', 'Sync audio']) await page.getByRole('switch', { name }).click()
  store()
  await button('Remove Templates').waitFor()
  expect([await stored('sync.excludedFolders'), await field.inputValue()]).toEqual(['Templates', 'Arch'])
  await expect.poll(() => stored('sync.type_toggles')).toBe('{"images":false,"audio":true,"pdf":true}')
})

test('held deletions are decided for all files or for one', async () => {
  const decision = {
    ...ENDPOINT,
    direction: 'cloud-to-local',
    status: 'pending',
    resolutionAction: null,
    paths: ['/Beans.md', '/Peas.md', ...Array.from({ length: 2000 }, (_, index) => `/Old/${index}.md`)],
    pathCount: 2002,
  }
  const { page, button, asked } = await show({ state: { ...CONNECTED, pendingDeletionDecisions: [decision] } })
  await page.getByText('2002 files were deleted on another device.').waitFor()
  await button('Review 2002 files').click()
  await button('Keep /Peas.md locally').click()
  // The list stays open for the next file, and draws only what is in view.
  await button('Keep /Beans.md locally').click()
  expect(await page.getByRole('list', { name: 'Deleted files' }).getByRole('listitem').count()).toBeLessThan(100)
  await button('Apply deletion locally').click()
  const keep = 'resolveDeletionDecision ["keep-locally-and-restore-cloud"'
  await expect
    .poll(asked)
    .toEqual([
      `${keep},["/Peas.md"]]`,
      `${keep},["/Beans.md"]]`,
      `resolveDeletionDecision ${JSON.stringify(['apply-deletion-locally', decision.paths.slice(2)])}`,
    ])
  expect(await accessibilityFaults(page)).toEqual([])
})

test('replacing a version of a conflict is asked first, keeping both is not', async () => {
  const record = {
    ...ENDPOINT,
    id: 'conflict-1',
    originalPath: '/Ideas/Shed.md',
    conflictCopyPath: '/Ideas/Shed (sync conflict).md',
    originalKept: 'remote',
    fileKind: 'text',
    status: 'unresolved',
    reviewedAt: null,
  }
  const selectedConflict = { record, mineContent: 'Oak', theirsContent: 'Cedar', recoveryReason: null }
  const { page, button, asked } = await show({
    state: { ...CONNECTED, unresolvedConflicts: [record], selectedConflict },
  })
  await button('Use local').click()
  await page.getByText('Replace Shed.md with the preserved local version?').waitFor()
  expect(await asked()).toEqual([])
  await button('Confirm use local').click()
  await button('Keep both').click()
  await expect.poll(asked).toEqual(['resolveConflict ["conflict-1","mine"]', 'resolveConflict ["conflict-1","both"]'])
  expect(await accessibilityFaults(page)).toEqual([])
})

const SETUP = { id: 'setup-1', localPath: '/home/ada/Garden', remoteVaultName: 'Garden', stage: 'previewed' }
const PLAN = {
  risk: 'merge_keep_both',
  mergeAllowed: true,
  localCount: 3,
  remoteCount: 2,
  remoteBlobCount: 2,
  localBytes: 10,
  remoteBytes: 10,
  inspectedBytes: { local: 10, remote: 10 },
  plannedTransferBytes: { upload: 10, download: 10 },
  counts: { identical: 1, localOnly: 1, remoteOnly: 0, collisions: 1, remoteDuplicates: 0, remoteRecoveries: 0 },
  effectiveSettings: { syncToggles: { images: true, audio: false, pdf: false }, excludedFolders: [] },
  riskyPathExamples: { limit: 5, localOnly: ['/Beans.md'], remoteOnly: [], collisions: ['/Daily.md'], hasMore: false },
}

test.each([
  ['Merge and keep both versions', PLAN, 'confirmPendingConnection []'],
  [
    'Choose an empty folder',
    { ...PLAN, risk: 'merge_safe', mergeAllowed: false },
    'previewSeparateConnection ["/new"]',
  ],
])('a first connection is reviewed: "%s"', async (action, plan, call) => {
  const { page, button, asked } = await show(
    { state: { remoteVaults: VAULTS, pendingConnectionReview: { setup: SETUP, plan } } },
    { selectFolder: async () => '/new' },
  )
  const dialog = page.getByRole('dialog', { name: 'Review this sync connection' })
  await dialog.getByText('Show file comparison').click()
  await dialog.getByText('/Daily.md').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await button(action).click()
  await expect.poll(asked).toEqual([call])
})

test('files that an interrupted run has left are kept, and the folder of the others is named', async () => {
  let reviews = [{ runId: 'run-1', localPath: '/vault', paths: ['/Beans.md'] }]
  const kept: string[] = []
  const { page, button } = await show(
    { state: { session: null, authStatus: 'logged_out' } },
    {
      syncListRecoveryReviews: async () => reviews,
      async syncKeepWhatIsThere(runId: string) {
        kept.push(runId)
        reviews = []
        return { ok: true, folder: '.yorv/sync-recovered/run-1' }
      },
    },
  )
  await page.getByText('/Beans.md').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await button('Keep what is there').click()
  await page.getByText('.yorv/sync-recovered/run-1').waitFor()
  expect(kept).toEqual(['run-1'])
  expect(await button('Keep what is there').count()).toBe(0)
})
