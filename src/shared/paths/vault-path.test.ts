import { expect, test } from 'vitest'
import {
  assertNoPortableCollisions,
  normalizeRootedSyncPath,
  normalizeSyncPath,
  toAbsoluteVaultPath,
  toVaultRelativePath,
} from './sync-path.ts'
import { canonicalizeVaultPath, checkBindingPathConflict, comparePaths } from './vault-path.ts'

/** The answer, or the message of the error. */
function outcome(work: () => unknown): unknown {
  try {
    return work()
  } catch (error) {
    return (error as Error).message
  }
}

test.each([
  ['/', '/'],
  ['C:\\', 'c:'],
  ['C:\\Users\\A\\..\\Vault\\', 'c:/users/vault'],
  ['/Home/a//b/./c', '/Home/a/b/c'],
  ['\\\\server\\Share', '/server/share'],
  ['/home/a\\b', '/home/a/b'],
  ['', 'Vault path is invalid'],
  ['/a\u0007', 'Vault path is invalid'],
  ['notes/dir', 'Vault path must be absolute'],
  ['/..', 'Vault path escapes its root'],
  ['C:\\..', 'Vault path escapes its root'],
])('vault path %j is %s', (path, expected) => {
  expect(outcome(() => canonicalizeVaultPath(path))).toBe(expected)
})

test.each([
  ['notes/a.md', '/notes/a.md'],
  ['', 'Sync path is empty'],
  ['/a\u0085', 'Sync path contains control characters'],
  ['//server/x', 'Sync path must be relative to the vault'],
  ['c:/x', 'Sync path must be relative to the vault'],
  ['a\\b', 'Sync path contains an ambiguous separator'],
  ['/a//b', 'Sync path contains an ambiguous separator'],
  ['/', 'Sync path contains an ambiguous separator'],
  ['/notes/./a.md', 'Sync path escapes the vault'],
  ['a/../b', 'Sync path escapes the vault'],
])('sync path %j is %s', (path, expected) => {
  expect(outcome(() => normalizeSyncPath(path))).toBe(expected)
})

test('names that Windows refuses are refused below a Windows root only', () => {
  const names = ['/docs/con.md', '/docs/a?.md', '/docs/name.', '/docs/console.md']
  const refused = (root: string) => names.filter((name) => outcome(() => normalizeRootedSyncPath(root, name)) !== name)
  expect([refused('C:\\Vault'), refused('/vault')]).toEqual([names.slice(0, 3), []])
})

test('paths that would be one file elsewhere collide', () => {
  const collide = (...paths: string[]) => outcome(() => assertNoPortableCollisions(paths))
  expect(collide('/A.md', 'A.md', '/b.md')).toBeUndefined()
  expect(collide('/A.md', '/a.md')).toBe('Sync paths collide across platforms: /A.md and /a.md')
  expect(collide('/é.md'.normalize('NFC'), '/é.md'.normalize('NFD'))).toContain('collide')
})

test('sync paths and absolute paths', () => {
  expect([
    toVaultRelativePath('/vault', '/vault'),
    toVaultRelativePath('/vault', '/vault/A/b.md'),
    toVaultRelativePath('/', '/a.md'),
    outcome(() => toVaultRelativePath('/vault', '/vault-old/a')),
    toAbsoluteVaultPath('vault', '/a.md'),
    toAbsoluteVaultPath('C:\\Vault', '/Notes/A.md'),
    toAbsoluteVaultPath('/', 'a.md'),
    toAbsoluteVaultPath('/vault', '/'),
  ]).toEqual([
    '/',
    '/A/b.md',
    '/a.md',
    'Rename path is outside the connected vault.',
    'vault/a.md',
    'c:/vault/Notes/A.md',
    '/a.md',
    '/vault',
  ])
})

test('a folder is bound once, and never within another binding', () => {
  expect([
    comparePaths('C:\\Vault', '/Vault'),
    comparePaths('/vault/a', '/vault'),
    comparePaths('/vault', '/vault-old'),
    comparePaths('/', '/vault'),
    comparePaths('C:\\', 'c:/vault'),
    comparePaths('c:', 'c:/vault'),
  ]).toEqual(['disjoint', 'inside', 'disjoint', 'contains', 'contains', 'contains'])
  const bound = new Map([
    ['/notes', 'one'],
    ['/home', 'two'],
  ])
  expect([
    checkBindingPathConflict('/notes', 'one', bound),
    checkBindingPathConflict('/other', 'two', bound),
    checkBindingPathConflict('/home/sub', 'three', bound),
  ]).toEqual([
    { ok: true },
    { ok: false, code: 'remote_already_bound', conflictingPath: '/home' },
    { ok: false, code: 'path_conflict', conflictingPath: '/home' },
  ])
})
