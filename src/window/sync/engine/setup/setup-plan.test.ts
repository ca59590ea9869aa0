import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { SYNC_TREE_LIMITS } from '#shared/sync/tree/index.ts'
import { testBinding as binding, testId } from '#tests/journal-database.ts'
import { compareTrees } from './compare-trees.ts'
import {
  type ConnectionPreviewRecord,
  createSetupPlan,
  jsonDigest,
  parseSetupPlanText,
  type RemoteFileItem,
  reviseSetupPlan,
  type SetupPlan,
} from './index.ts'

const remoteFile = (itemId: string, path: string, sha = 'a', revision = 1): RemoteFileItem => ({
  itemId,
  revision,
  kind: 'put',
  path,
  bytes: 5,
  sha256: sha.repeat(64),
  ciphertextBytes: 33,
})

function previewOf(
  paths: string[],
  items: RemoteFileItem[] = [],
  headRevision = 9,
  more: Partial<ConnectionPreviewRecord> = {},
): ConnectionPreviewRecord {
  const files = paths.map((path) => ({ path, bytes: 5, sha256: 'a'.repeat(64) }))
  const bytes = files.length * 5
  const compared = compareTrees({ files, bytes, directories: [], digest: '' }, items, SYNC_TREE_LIMITS)
  const { accountId, serverOrigin } = binding
  const record: Omit<ConnectionPreviewRecord, 'digest'> = {
    format: 'yorv-sync-preview/1',
    account: { accountId, serverOrigin },
    root: { canonicalPath: '/vault', identity: 'desktop:1:2:3' },
    target: { kind: 'existing', scope: binding.scope },
    remoteName: 'Notes',
    settings: { excludedPaths: [], scanLimits: SYNC_TREE_LIMITS },
    local: { files: files.length, bytes, digest: jsonDigest(files) },
    remote: { files: items.length, deleted: 0, bytes: 0, headRevision, digest: jsonDigest(items), items },
    approvable: true,
    ...compared,
    ...more,
  }
  return { ...record, digest: jsonDigest(record) }
}

/** The plan's text after a change, with digests that fit. */
function forge(plan: SetupPlan, change: (copy: SetupPlan) => void): string {
  const copy = JSON.parse(JSON.stringify(plan)) as SetupPlan
  change(copy)
  const { digest: _, ...rest } = copy
  return JSON.stringify({ ...rest, digest: jsonDigest(rest) })
}

const idsOf = ({ files }: SetupPlan) => Object.fromEntries(files.map(({ path, itemId }) => [path, itemId]))

test('a local file takes the identity of the one that it meets, and keeps it through all approvals', () => {
  const first = createSetupPlan(previewOf(['/a.md', '/b.md'], [remoteFile(testId(1), '/a.md')]), binding, randomUUID)
  expect(idsOf(first)['/a.md']).toBe(testId(1))
  const items = [remoteFile(testId(1), '/a.md', 'b', 10), remoteFile(testId(2), '/c.md')]
  const second = reviseSetupPlan(first, previewOf(['/a.md', '/c.md'], items, 10), randomUUID)
  expect(idsOf(second)).toEqual({ '/a.md': testId(1), '/c.md': testId(2) })
  const third = reviseSetupPlan(second, previewOf(['/a.md', '/b.md', '/c.md'], items, 10), randomUUID)
  expect(idsOf(third)).toMatchObject(idsOf(second))
  expect(third.priorItemIds).toContain(idsOf(first)['/b.md'])
  expect(idsOf(third)['/b.md']).not.toBe(idsOf(first)['/b.md'])
})

test('a stored plan that was changed is refused', () => {
  const plan = createSetupPlan(previewOf(['/a.md'], [remoteFile(testId(1), '/a.md')]), binding, randomUUID)
  const text = JSON.stringify(plan)
  expect(parseSetupPlanText(text)).toEqual(plan)
  expect(() => parseSetupPlanText(text.replace('"remoteName":"Notes"', '"remoteName":"Other"'))).toThrow('damaged-plan')
  for (const [change, code] of [
    [(copy) => (copy.preview.remoteName = 'Other'), 'damaged-preview'],
    [(copy) => (copy.files[0]!.itemId = randomUUID()), 'invalid-identities'],
    [(copy) => (copy.files[0]!.itemId = 'one'), 'invalid-plan'],
    [(copy) => (copy.files = []), 'invalid-plan'],
    [(copy) => (copy.binding.accountId = 'eve'), 'binding-mismatch'],
    [(copy) => (copy.priorItemIds = []), 'invalid-approval-link'],
    [(copy) => delete (copy as Partial<SetupPlan>).files, 'invalid-plan'],
  ] as [(copy: SetupPlan) => void, string][]) {
    expect(() => parseSetupPlanText(forge(plan, change)), code).toThrow(`Sync setup: ${code}`)
  }
  const settings = { contentPolicy: 'all/1', excludedPaths: [], scanLimits: SYNC_TREE_LIMITS }
  const other = previewOf([], [], 0, { settings })
  expect(() => createSetupPlan(other, binding, randomUUID)).toThrow('unsupported-content-policy')
})

test.each<[string, ConnectionPreviewRecord, string]>([
  ['an older history', previewOf([], [remoteFile(testId(1), '/a.md')], 8), 'remote-regressed'],
  ['another file at the same revision', previewOf([], [remoteFile(testId(1), '/b.md')]), 'remote-history-changed'],
  ['a file that never was deleted, but is gone', previewOf([], [], 10), 'remote-history-changed'],
  [
    'another cloud vault',
    previewOf([], [remoteFile(testId(1), '/a.md')], 9, {
      target: { kind: 'existing', scope: { ...binding.scope, epoch: 2 } },
    }),
    'binding-mismatch',
  ],
])('an approval is not replaced by one for %s', (_name, preview, code) => {
  const plan = createSetupPlan(previewOf([], [remoteFile(testId(1), '/a.md')]), binding, randomUUID)
  expect(() => reviseSetupPlan(plan, preview, randomUUID)).toThrow(code)
})
