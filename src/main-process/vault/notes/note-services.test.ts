import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createLockedFileApi, type FileApi } from '../files/index.ts'
import { CreateFreshVaultService, FolderService, importIntoVault, NoteFileService } from './index.ts'

const base = tempFolder()
const vault = join(base, 'vault')
const local = createLockedFileApi()
const files: FileApi = { ...local, rename: local.renameNoReplace }

function put(...paths: string[]) {
  for (const path of paths) {
    mkdirSync(dirname(join(base, path)), { recursive: true })
    writeFileSync(join(base, path), path)
  }
}

beforeEach(() => {
  rmSync(base, { recursive: true, force: true })
  mkdirSync(vault, { recursive: true })
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => vi.restoreAllMocks())
afterAll(() => rmSync(base, { recursive: true, force: true }))

describe('renaming and moving', () => {
  test.each([
    ['Plan.excalidraw.md', 'Roadmap', 'Roadmap.excalidraw.md'],
    ['Plan.excalidraw.md', 'Roadmap.md', 'Roadmap.md'],
    ['Diary.md.yorv-lock', 'Journal', 'Journal.md.yorv-lock'],
    ['Note.MD', 'v1.2', 'v1.2.MD'],
    ['Same.md', 'Same', 'Same.md'],
  ])('%s renamed to %s is %s', async (old, name, expected) => {
    put(`vault/${old}`)
    const renamed = await NoteFileService.rename(files, join(vault, old), name)
    expect([renamed, readdirSync(vault)]).toEqual([{ success: true, newPath: `${vault}/${expected}` }, [expected]])
  })

  test.each(['', '.', '..', 'a/b', 'a\\b', 'a\nb', 'a\u0085'])('refuses the name %j', async (name) => {
    put('vault/a.md')
    const answer = await NoteFileService.rename(files, join(vault, 'a.md'), name)
    expect(answer).toEqual({ success: false, error: 'The new name is not valid.' })
  })

  test('never takes the place of another note', async () => {
    put('vault/a.md', 'vault/b.md', 'vault/Folder/a.md')
    expect(await NoteFileService.rename(files, join(vault, 'a.md'), 'b')).toEqual({
      success: false,
      error: 'A note named "b.md" already exists.',
    })
    const taken = { success: false, error: 'A file with that name already exists in the target folder' }
    expect(await NoteFileService.move(files, join(vault, 'a.md'), join(vault, 'Folder'))).toEqual(taken)
    expect(await NoteFileService.move(files, join(vault, 'a.md'), vault)).toEqual(taken)
    const late = { ...files, exists: async () => false }
    expect(await NoteFileService.move(late, join(vault, 'a.md'), join(vault, 'Folder'))).toMatchObject({
      success: false,
      error: expect.stringContaining('EEXIST'),
    })
    expect(readFileSync(join(vault, 'Folder/a.md'), 'utf8')).toBe('vault/Folder/a.md')
  })
})

test('lists folders, and creates them under a free name', async () => {
  put('vault/.yorv/x/a', 'vault/node_modules/x/a', 'vault/Ideas/Deep/a.md', 'vault/Ideas 1/a.md')
  const { folders } = await FolderService.list(files, vault)
  // The disk decides which of the two top folders comes first.
  expect(folders.filter((path) => path !== 'Ideas 1')).toEqual(['Ideas', 'Ideas/Deep'])
  expect(folders).toHaveLength(3)
  expect(await FolderService.create(files, vault, 'Ideas')).toEqual({ success: true, path: `${vault}/Ideas 2` })
  expect(await FolderService.list(files, join(base, 'missing'))).toMatchObject({ success: false, folders: [] })
})

describe('importing', () => {
  test('takes free names, and copies a folder with hidden files and without dead links', async () => {
    put('archive.tar.gz', 'vault/archive.tar.gz', 'Trip/.hidden', 'Trip/Day/a.md')
    symlinkSync('nowhere', join(base, 'Trip/dead'))
    const file = await importIntoVault(files, join(base, 'archive.tar.gz'), vault)
    expect(file).toEqual({ success: true, path: `${vault}/archive.tar (1).gz`, isDirectory: false })
    expect(await importIntoVault(files, join(base, 'Trip'), vault)).toMatchObject({ isDirectory: true })
    expect(readdirSync(vault, { recursive: true }).sort()).toEqual(
      ['Trip', 'Trip/.hidden', 'Trip/Day', 'Trip/Day/a.md', 'archive.tar (1).gz', 'archive.tar.gz'].sort(),
    )
  })

  test.each([
    ['vault', 'vault/link'],
    ['', 'vault'],
    ['vault/Inner', 'vault/link'],
  ])('copies nothing when the folder "%s" is to go into "%s"', async (source, target) => {
    put('vault/Inner/a.md')
    symlinkSync('Inner', join(vault, 'link'))
    const before = readdirSync(vault, { recursive: true })
    expect(await importIntoVault(files, join(base, source), join(base, target))).toEqual({
      success: false,
      error: 'A folder cannot be imported into itself.',
    })
    expect(readdirSync(vault, { recursive: true })).toEqual(before)
  })
})

describe('a fresh vault', () => {
  const seeds = [{ name: 'Guide/Welcome.md', content: 'Hello' }]

  test('keeps what an earlier start left', async () => {
    const made = await CreateFreshVaultService.call(files, base, seeds)
    expect(made).toEqual({ success: true, path: `${base}/your_yorv` })
    expect(await CreateFreshVaultService.call(files, base, [{ ...seeds[0]!, content: 'New' }])).toEqual(made)
    expect(readFileSync(join(base, 'your_yorv/Guide/Welcome.md'), 'utf8')).toBe('Hello')
  })

  test.each([
    ['../elsewhere', seeds],
    ['.', seeds],
    ['new', [...seeds, { name: '../../a.md', content: '' }]],
  ])('stays in its folder: %s', async (name, seedFiles) => {
    const answer = await CreateFreshVaultService.call(files, vault, seedFiles, name)
    expect([answer.success, readdirSync(vault), existsSync(join(base, 'elsewhere'))]).toEqual([false, [], false])
  })
})
