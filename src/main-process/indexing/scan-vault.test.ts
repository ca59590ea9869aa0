import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import type { ScannedEntry } from '#shared/channels/watcher.ts'
import { countUnlistedFiles, recursiveScan } from './scan-vault.ts'

let vault: string
beforeEach(() => (vault = tempFolder()))

function fill(...paths: string[]) {
  for (const path of paths) {
    mkdirSync(dirname(join(vault, path)), { recursive: true })
    writeFileSync(join(vault, path), 'text')
  }
}

async function scan(folder: string, excluded?: string[]) {
  const found: ScannedEntry[] = []
  await recursiveScan(folder, (entries) => found.push(...entries), excluded)
  return found
}

async function listed(excluded?: string[]) {
  const entries = await scan(vault, excluded)
  return entries.map((entry) => entry.path.slice(vault.length + 1) + (entry.protected ? ' (protected)' : '')).sort()
}

test('lists notes, media and folders, each folder before its contents', async () => {
  fill('.git/a.md', '.yorv/inbox.md', '.hidden.md', 'node_modules/a.md', 'photo.PNG', 'data.csv')
  fill('Secret/folder.yorv-keys', 'Secret/deep/x.md.yorv-lock')
  expect(await listed()).toEqual([
    '.yorv',
    '.yorv/inbox.md',
    'Secret (protected)',
    'Secret/deep',
    'Secret/deep/x.md.yorv-lock',
    'photo.PNG',
  ])
  expect(await listed(['Secret', '.yorv'])).toEqual(['node_modules', 'node_modules/a.md', 'photo.PNG'])
  const paths = (await scan(`${vault}/`)).map((entry) => entry.path)
  expect(paths.indexOf(`${vault}/Secret/deep/x.md.yorv-lock`)).toBe(paths.indexOf(`${vault}/Secret`) + 2)
})

test('counts the files that are in no list, but no hidden or excluded ones', async () => {
  fill('a.md', 'b.txt', 'Old/mail.eml', 'Old/deep/x.org', 'Old/plan.pdf', 'Old/.b.txt', 'Old/.c/d.txt', 'Left/e.txt')
  fill('Old/folder.yorv-keys')
  const count = (...folders: string[]) =>
    countUnlistedFiles(
      folders.map((folder) => join(vault, folder)),
      ['Left'],
    )
  expect([await count(''), await count('Old', 'Old/deep'), await count('Gone')]).toEqual([3, 2, 0])
})

test('what an interrupted save has left goes, but not a save under way', async () => {
  fill('deep/a.md', 'deep/.1.yorv-save', 'deep/.2.yorv-save', 'deep/.3.other', 'deep/4.yorv-save')
  fill('deep/.5.yorv-import')
  for (const name of ['.1.yorv-save', '.5.yorv-import', '.3.other', '4.yorv-save'])
    utimesSync(join(vault, 'deep', name), 1, 1)
  await scan(vault)
  expect(readdirSync(join(vault, 'deep')).toSorted()).toEqual(['.2.yorv-save', '.3.other', '4.yorv-save', 'a.md'])
})

test('links are listed, never entered, and one that leads nowhere hides nothing', async () => {
  fill('Real/a.md')
  symlinkSync(join(vault, 'Real/a.md'), join(vault, 'notes.md'))
  symlinkSync(join(vault, 'Real'), join(vault, 'Linked'))
  symlinkSync(join(vault, 'Real'), join(vault, 'Folder.md'))
  symlinkSync(join(vault, 'gone.md'), join(vault, 'dangling.md'))
  symlinkSync(join(vault, 'loop.md'), join(vault, 'loop.md'))
  execFileSync('mkfifo', [join(vault, 'pipe.md')])
  expect(await listed()).toEqual(['Real', 'Real/a.md', 'notes.md'])
  await expect(scan(join(vault, 'none'))).rejects.toThrow('ENOENT')
})

test('a vault of several pieces comes whole, each file with its own size and time', async () => {
  const names = Array.from({ length: 2500 }, (_, at) => `${at}é.md`)
  for (const [at, name] of names.entries()) writeFileSync(join(vault, name), 'x'.repeat(at))
  const described = (name: string) => {
    const { size, mtime } = statSync(join(vault, name))
    return `${name} ${size} ${+mtime}`
  }
  const found = (await scan(vault)).map(({ name, size, modified }) => `${name} ${size} ${+modified}`)
  expect(found.sort()).toEqual(names.map(described).sort())
})
