import { mkdirSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { FileApi } from '#shared/files/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createTestDisk } from '#tests/test-disk.ts'
import { createLocalFileSystem, createRootFileAccess } from '../../vault/files/index.ts'
import { createSyncEligibilityPolicy, createTrackedPathCheck, scanLocalVault, SYNC_MAX_FILE_BYTES } from './index.ts'

const OFF = { images: false, audio: true, pdf: false }

test.each([
  ['/notes/a.md', null],
  ['/drawing.excalidraw.md', null],
  ['/note.md.yorv-lock', null],
  ['/.yorv/board.brain', null],
  ['/song.MP3', null],
  ['/.Yorv/a.md', 'hidden-path'],
  ['/.trash/a.md', 'hidden-path'],
  ['/.hidden.md', 'hidden-path'],
  [`/.a.md.yorv-pull-${'0'.repeat(24)}.tmp`, 'hidden-path'],
  ['/Node_Modules/a.md', 'system-directory'],
  ['/archive/a.md', 'excluded-folder'],
  ['/projects/ARCHIVE/deep/a.md', 'excluded-folder'],
  ['/photo.PNG', 'images-disabled'],
  ['/paper.pdf', 'pdf-disabled'],
  ['/readme.txt', 'unsupported-type'],
  ['/drawing.excalidraw', 'unsupported-type'],
  ['/md', 'unsupported-type'],
  ['/a\\b.md', 'invalid-path'],
  ['/../a.md', 'invalid-path'],
])('%s is left out of sync for: %s', (path, reason) => {
  const policy = createSyncEligibilityPolicy({ syncToggles: OFF, excludedFolders: ['Archive'] })
  const verdict = policy.evaluateFile(path)
  expect(verdict.eligible ? null : verdict.reason).toBe(reason)
})

function createVault(files: Record<string, string | Uint8Array>) {
  const vault = tempFolder()
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(vault, path)), { recursive: true })
    writeFileSync(join(vault, path), content)
  }
  return vault
}
const policy = createSyncEligibilityPolicy()
const pathsOf = (records: readonly { path: string }[]) => records.map(({ path }) => path).sort()

test('what a scan could not see is no deletion', async () => {
  const vault = createVault({
    'a.md': 'a',
    'locked.md': '',
    'shut/b.md': '',
    'largest.md': new Uint8Array(SYNC_MAX_FILE_BYTES),
    'larger.md': new Uint8Array(SYNC_MAX_FILE_BYTES + 1),
    '.git/c.md': '',
  })
  symlinkSync(join(vault, 'a.md'), join(vault, 'link.md'))
  const files = createLocalFileSystem()
  const refuse = (name: string) => (path: string) => {
    if (path.endsWith(name)) throw new Error('EACCES')
  }
  const fs: FileApi = {
    ...files,
    async readFileBytes(path) {
      refuse('locked.md')(path)
      return files.readFileBytes(path)
    },
    async readdir(path) {
      refuse('shut')(path)
      return files.readdir(path)
    },
  }
  const scan = await scanLocalVault(fs, vault, { policy })
  expect(pathsOf(scan.files)).toEqual(['/a.md', '/largest.md'])
  expect(scan.scanComplete).toBe(false)
  const reasonOf = createTrackedPathCheck(policy, scan)
  const reasons = ['/locked.md', '/shut/b.md', '/larger.md', '/link.md', '/a.md', '/gone.md'].map(
    (path) => reasonOf(path)?.reason,
  )
  expect(reasons).toEqual([
    'unreadable-file',
    'unreadable-directory',
    'oversized',
    'symbolic-link',
    undefined,
    undefined,
  ])
})

test('a disk that was taken out has not lost its files', async () => {
  const [vault, disk] = [createVault({ 'a.md': 'a' }), createTestDisk()]
  const place = join(vault, 'Stick')
  mkdirSync(place)
  writeFileSync(join(place, 'below.md'), 'from a time without the disk')
  disk.plugIn(place)
  writeFileSync(join(place, 'b.md'), 'b')
  const files = createRootFileAccess(vault)
  expect(pathsOf((await scanLocalVault(files, vault, { policy })).files)).toEqual(['/Stick/b.md', '/a.md'])
  disk.unplug(place)
  const scan = await scanLocalVault(files, vault, { policy })
  expect(pathsOf(scan.files)).toEqual(['/a.md'])
  expect(createTrackedPathCheck(policy, scan)('/Stick/b.md')?.reason).toBe('unreadable-directory')
})

test('a missing vault is no empty one', async () => {
  const files = createLocalFileSystem()
  const missing = await scanLocalVault(files, join(tempFolder(), 'gone'), { policy })
  expect(missing).toMatchObject({ files: [], scanComplete: false, incompleteSubtrees: [{ path: '/' }] })
})

test('only what has changed is read again', async () => {
  const vault = createVault({ 'old.md': 'old', 'edited.md': 'one' })
  const past = new Date(Date.now() - 60_000)
  for (const name of ['old.md', 'edited.md']) utimesSync(join(vault, name), past, past)
  const files = createLocalFileSystem()
  const read: string[] = []
  const fs: FileApi = {
    ...files,
    readFileBytes(path) {
      read.push(path.slice(vault.length))
      return files.readFileBytes(path)
    },
  }
  const before = await scanLocalVault(fs, vault, { policy })
  read.length = 0
  writeFileSync(join(vault, 'edited.md'), 'two')
  // Another program may set a file's time back like this.
  utimesSync(join(vault, 'edited.md'), past, past)
  expect(statSync(join(vault, 'edited.md')).size).toBe(3)
  const after = await scanLocalVault(fs, vault, { policy })
  expect(read).toEqual(['/edited.md'])
  const hashes = (scan: typeof before) => new Map(scan.files.map(({ path, hash }) => [path, hash]))
  expect(hashes(after).get('/old.md')).toBe(hashes(before).get('/old.md'))
  expect(hashes(after).get('/edited.md')).not.toBe(hashes(before).get('/edited.md'))
})
