import { expect, test } from 'vitest'
import { SYNC_TREE_LIMITS } from '#shared/sync/tree/index.ts'
import { compareTrees } from './compare-trees.ts'
import type { RemoteFileItem } from './preview-record.ts'

const local = (files: Record<string, string>, directories: string[] = []) => ({
  files: Object.entries(files).map(([path, sha256]) => ({ path, bytes: 1000, sha256 })),
  directories,
  bytes: Object.keys(files).length * 1000,
  digest: '',
})
const remote = (path: string, sha256: string, kind: 'put' | 'delete' = 'put', itemId = path): RemoteFileItem => ({
  itemId,
  revision: 1,
  kind,
  path,
  bytes: 1000,
  sha256,
  ciphertextBytes: kind === 'put' ? 1028 : 0,
})

test('every file of both sides is told what it will meet', () => {
  const { entries, counts, transfers, issues } = compareTrees(
    local({ '/both.md': 'a', '/changed.md': 'a', '/gone.md': 'a', '/mine.PNG': 'a' }),
    [remote('/both.md', 'a'), remote('/changed.md', 'b'), remote('/gone.md', 'a', 'delete'), remote('/theirs.md', 'a')],
    SYNC_TREE_LIMITS,
  )
  expect(entries.map(({ path, classification, attachment }) => [path, classification, attachment])).toEqual([
    ['/both.md', 'identical', false],
    ['/changed.md', 'collision', false],
    ['/gone.md', 'remote_deleted', false],
    ['/mine.PNG', 'local_only', true],
    ['/theirs.md', 'remote_only', false],
  ])
  expect(counts).toMatchObject({ identical: 1, collision: 1, remote_deleted: 1, attachments: 1 })
  expect(transfers).toEqual({
    uploadBytes: 1028,
    downloadBytes: 1028,
    reviewLocalBytes: 2000,
    reviewRemoteBytes: 1000,
  })
  expect(issues).toEqual([])
})

test.each([
  [
    'a folder in another spelling',
    local({ '/Notes/a.md': 'a' }, ['/Notes']),
    [remote('/notes/a.md', 'a')],
    ['path_alias /Notes/a.md', 'path_alias /notes'],
  ],
  [
    'a file where the other side has a folder',
    local({ '/a': 'a' }),
    [remote('/a/b.md', 'a')],
    ['path_kind_collision /a'],
  ],
  [
    'two cloud files in one place',
    local({}),
    [remote('/a.md', 'a'), remote('/A.md', 'a')],
    ['remote_path_collision /A.md'],
  ],
  [
    'two deleted files in one place',
    local({ '/a.md': 'a' }),
    [remote('/a.md', 'a', 'delete', '1'), remote('/a.md', 'b', 'delete', '2')],
    ['ambiguous_deleted_path /a.md'],
  ],
])('%s keeps the folder from being connected', (_name, folder, items, expected) => {
  const { issues } = compareTrees(folder, items, SYNC_TREE_LIMITS)
  expect(issues.map(({ code, path }) => `${code} ${path}`)).toEqual(expected)
})

test('both sides together stay within the limits', () => {
  const compare = (limits: object) =>
    compareTrees(local({ '/a.md': 'a' }), [remote('/b.md', 'a')], { ...SYNC_TREE_LIMITS, ...limits })
  expect(() => compare({ maxEntries: 1 })).toThrow('merged-entry-limit')
  expect(() => compare({ maxTotalBytes: 1999 })).toThrow('merged-size-limit')
})
