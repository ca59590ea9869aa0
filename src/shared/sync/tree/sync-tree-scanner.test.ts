import { expect, test } from 'vitest'
import type { FileInfo } from '../../channels/results.ts'
import { MOST_SYNC_ITEMS } from '../sync-size.ts'
import { syncPathClass } from './path-class.ts'
import { SYNC_TREE_LIMITS, SyncTreeScanner } from './sync-tree-scanner.ts'

/** A tree of folders (names that end in "/"), links ("@") and files, with their sizes. */
function treeOf(names: Record<string, number> | string[]) {
  const sizes = Array.isArray(names) ? Object.fromEntries(names.map((name) => [name, 1])) : names
  const folders = new Map<string, FileInfo[]>([['/v', []]])
  for (const [name, size] of Object.entries(sizes)) {
    const parts = name.replace(/[/@]$/, '').split('/')
    let folder = '/v'
    for (const [index, part] of parts.entries()) {
      const path = `${folder}/${part}`
      const isLast = index === parts.length - 1
      const isDirectory = !isLast || name.endsWith('/')
      if (!folders.get(folder)!.some((entry) => entry.path === path)) {
        folders.get(folder)!.push({
          name: part,
          path,
          isDirectory,
          isSymbolicLink: isLast && name.endsWith('@'),
          modified: new Date(0),
          created: new Date(0),
          size,
          changeToken: `${path}:${size}`,
        })
      }
      if (isDirectory && !folders.has(path)) folders.set(path, [])
      folder = path
    }
  }
  const stat = async (path: string) => {
    const entry = [...folders.values()].flat().find((other) => other.path === path)
    if (!entry) throw new Error('file_native_operation_failed')
    return entry
  }
  return { folders, stat, readdir: async (path: string) => folders.get(path)! }
}

const list = async (names: Record<string, number> | string[], exclusions?: string[]) => {
  const { found, skipped } = await new SyncTreeScanner('/v', SYNC_TREE_LIMITS, exclusions).listWithSkipped(
    treeOf(names),
  )
  return [found.map(({ path }) => path), Object.fromEntries(skipped.map(({ path, reason }) => [path, reason]))]
}

test('notes, hidden folders and attachments are found, private files are not', async () => {
  const names = ['b.md', 'a/c.md', '.git/x', '.yorv/attachments/p.png', '.yorv/sync-foundation/y', '.yorv/cache']
  expect(await list(names)).toEqual([
    ['/.git', '/.git/x', '/.yorv/attachments', '/.yorv/attachments/p.png', '/a', '/a/c.md', '/b.md'],
    {},
  ])
  expect(await list(['Archive/x.md', 'b.md'], ['/archive'])).toEqual([['/b.md'], {}])
})

test('what another device could not hold is skipped', async () => {
  const most = SYNC_TREE_LIMITS.maxFileBytes
  expect(await list({ 'Note.md': 1, 'note.md': 1, 'link@': 1, 'most.pdf': most, 'more.pdf': most + 1 })).toEqual([
    ['/most.pdf'],
    { '/Note.md': 'name-collision', '/note.md': 'name-collision', '/link': 'link', '/more.pdf': 'too-large' },
  ])
})

const deep = (names: number) => Array.from({ length: names }, () => 'd').join('/')

test.each([
  ['path-collision', ['a', 'A/b.md']],
  ['reserved-path-alias', ['.YORV/x']],
  ['reserved-path-alias', ['.yorv/Attachments/x']],
  ['reserved-path-kind', ['.yorv']],
  ['invalid-entry', ['a\\b.md']],
  ['depth-limit', [deep(65)]],
  ['entry-limit', Array.from({ length: MOST_SYNC_ITEMS + 1 }, (_, index) => `${index % 400}/${index}.md`)],
])('%s refuses the whole tree', async (code, names) => {
  await expect(list(names)).rejects.toThrow(code)
})

test('the entry that keeps a folder from being synced is named', async () => {
  await expect(list(['Notes/a\\b.md'])).rejects.toMatchObject({ code: 'invalid-entry', path: '/Notes/a\\b.md' })
})

test('what cannot be read is named, unless it has just gone', async () => {
  const tree = treeOf(['lost+found/', 'a.md'])
  const refuse = async () => {
    throw new Error('file_native_operation_failed')
  }
  const scanner = new SyncTreeScanner('/v')
  const list = () =>
    scanner.list({ ...tree, readdir: (path) => (path.endsWith('lost+found') ? refuse() : tree.readdir(path)) })
  await expect(list()).rejects.toMatchObject({ code: 'unreadable-entry', path: '/lost+found' })
  tree.stat = refuse
  await expect(list()).rejects.toMatchObject({ code: 'listing-changed' })
})

test('a tree is as deep as the path of a file may be long', async () => {
  expect((await list([deep(64)]))[0]).toHaveLength(64)
})

test('one folder with too many entries is told like a tree with too many', async () => {
  const tree = { ...treeOf([]), readdir: () => Promise.reject(new Error('directory_read_limit')) }
  await expect(new SyncTreeScanner('/v').list(tree)).rejects.toThrow('entry-limit')
})

test('a file that changes while it is read is no failure of the disk', async () => {
  const tree = treeOf({ 'a.md': 1 })
  const files = {
    readdir: tree.readdir,
    stat: async () => treeOf({ 'a.md': 2 }).folders.get('/v')![0]!,
    hashStableFile: () => Promise.reject(new Error('file_native_operation_failed')),
  }
  const scanner = new SyncTreeScanner('/v')
  await expect(scanner.snapshot(files)).rejects.toThrow('unstable-read')
  await expect(scanner.snapshot({ ...files, stat: tree.stat })).rejects.toMatchObject({
    code: 'unreadable-entry',
    path: '/a.md',
  })
})

test('a second snapshot reads only the files that have changed', async () => {
  const read: string[] = []
  const scanner = new SyncTreeScanner('/v')
  const snapshot = (names: Record<string, number>) =>
    scanner.snapshot({
      readdir: treeOf(names).readdir,
      stat: () => Promise.reject(new Error('not needed')),
      async hashStableFile(path) {
        read.push(path)
        return { byteLength: 1, sha256: `${names[path.slice(3)]}` }
      },
    })
  const first = await snapshot({ 'a.md': 1, 'b.md': 1 })
  expect(await snapshot({ 'a.md': 1, 'b.md': 1 })).toEqual(first)
  const { files } = await snapshot({ 'a.md': 1, 'b.md': 2 })
  expect(files.map(({ sha256 }) => sha256)).toEqual(['1', '2'])
  expect(read).toEqual(['/v/a.md', '/v/b.md', '/v/b.md'])
})

test.each([
  ['/Notes/.yorv/x', 'content'],
  ['/.yorvx', 'content'],
  ['/.yorv', 'container'],
  ['/.yorv/attachments', 'container'],
  ['/.yorv/attachments/a', 'content'],
  ['/.yorv/ATTACHMENTS/a', 'alias'],
  ['/.Yorv', 'alias'],
  ['/.Yorv/x', 'private'],
])('%s is %s', (path, expected) => {
  expect(syncPathClass(path)).toBe(expected)
})
