import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import {
  chmodSync,
  closeSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { build } from 'vite'
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { FileWorkSession } from '#shared/files/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { aliases } from '../../../../scripts/aliases.js'

import { createLocalFileSystem, createLockedFileApi } from './local-file-system.ts'
import { runOwnedFileWork } from './owned-file-work.ts'
import { createRootFileAccess } from './root-file-access.ts'
import { inspectSyncRoot } from './sync-root.ts'

/** Runs whenever a file is flushed to the disk. */
const flushing = vi.hoisted(() => ({ seen: () => {} }))
vi.mock(import('node:fs'), async (original) => {
  const fs = await original()
  const fsync = ((descriptor, done) => {
    flushing.seen()
    fs.fsync(descriptor, done)
  }) as typeof fs.fsync
  return { ...fs, fsync }
})

const base = tempFolder()
const at = (...names: string[]) => join(base, ...names)
const files = createLocalFileSystem()

beforeEach(() => {
  rmSync(base, { recursive: true, force: true })
  mkdirSync(at('vault', 'Folder'), { recursive: true })
  mkdirSync(at('outside'))
  writeFileSync(at('vault', 'a.md'), 'old')
  writeFileSync(at('outside', 'secret.md'), 'secret')
  symlinkSync(at('outside'), at('vault', 'way-out'))
  symlinkSync('a.md', at('vault', 'link.md'))
  symlinkSync('nowhere', at('vault', 'dangling'))
})
afterAll(() => rmSync(base, { recursive: true, force: true }))

describe('saving', () => {
  test('keeps the mode, writes through a link, creates folders and leaves nothing else behind', async () => {
    chmodSync(at('vault', 'a.md'), 0o640)
    // All of the new text is on the disk before it takes the old one's place, or a power cut would leave neither.
    const atFlush: string[] = []
    flushing.seen = () => atFlush.push(readFileSync(at('vault', 'a.md'), 'utf8'))
    await files.writeFile(at('vault', 'link.md'), 'new')
    flushing.seen = () => {}
    expect(atFlush).toEqual(['old'])
    await files.writeFile(at('vault', 'New', 'Deep', 'b.md'), 'b')
    expect(readFileSync(at('vault', 'a.md'), 'utf8')).toBe('new')
    expect(statSync(at('vault', 'a.md')).mode & 0o777).toBe(0o640)
    expect(lstatSync(at('vault', 'link.md')).isSymbolicLink()).toBe(true)
    expect(readdirSync(at('vault', 'New', 'Deep'))).toEqual(['b.md'])
    expect(readdirSync(at('vault')).sort()).toEqual(['Folder', 'New', 'a.md', 'dangling', 'link.md', 'way-out'])
  })

  test('a line that another program begins to add right before the new text is in place stays', async () => {
    const note = at('vault', 'a.md')
    let program = 0
    const check = (prepared?: string) => {
      if (prepared) program = openSync(note, 'a')
    }
    const saving = files.writeFile(note, 'new\n', { check, keepOther: async () => {} })
    await vi.waitFor(() => expect(readFileSync(note, 'utf8')).toBe('new\n'))
    writeSync(program, 'line\n')
    closeSync(program)
    await saving
    expect(readFileSync(note, 'utf8')).toBe('new\nline\n')
  })

  test('a failed save or copy leaves the old text and no other file', async () => {
    mkdirSync(at('vault', 'full'))
    await expect(files.writeFile(at('vault', 'full'), 'text')).rejects.toThrow('EISDIR')
    await expect(files.copyFile(at('missing'), at('vault', 'a.md'))).rejects.toThrow('ENOENT')
    await expect(files.writeFileBytesNoReplace(at('vault', 'a.md'), new Uint8Array(3))).rejects.toThrow('EEXIST')
    await expect(files.writeFileBytesNoReplace(at('vault', 'dangling'), new Uint8Array(3))).rejects.toThrow('EEXIST')
    expect(readFileSync(at('vault', 'a.md'), 'utf8')).toBe('old')
    expect(readdirSync(at('vault')).filter((name) => name.startsWith('.'))).toEqual([])
  })

  test('a file that is copied in pieces arrives whole, with its mode', async () => {
    const film = randomBytes(2_500_000)
    writeFileSync(at('outside', 'film.mp4'), film, { mode: 0o640 })
    await files.copyFile(at('outside', 'film.mp4'), at('vault', 'film.mp4'))
    expect(readFileSync(at('vault', 'film.mp4')).equals(film)).toBe(true)
    expect(statSync(at('vault', 'film.mp4')).mode & 0o777).toBe(0o640)
  })

  test('nothing is written to where a link leads nowhere yet, but new files go to a linked folder', async () => {
    const dead = at('vault', 'dangling')
    for (const write of [
      () => files.writeFile(dead, 'x'),
      () => files.writeFile(join(dead, 'New', 'b.md'), 'x'),
      () => files.copyFile(at('vault', 'a.md'), dead),
    ])
      await expect(write()).rejects.toThrow('This link leads nowhere: dangling')
    expect(readdirSync(at('vault')).sort()).toEqual(['Folder', 'a.md', 'dangling', 'link.md', 'way-out'])
    await files.writeFile(at('vault', 'way-out', 'new.md'), 'new')
    expect(readFileSync(at('outside', 'new.md'), 'utf8')).toBe('new')
  })

  test('a process killed while it saves leaves the old or the new text', { timeout: 60_000 }, async () => {
    const note = at('vault', 'a.md')
    const whole = (letter: string) => letter.repeat(400_000)
    writeFileSync(note, whole('0'))
    const seen = new Set<string>()
    await build({
      configFile: false,
      logLevel: 'error',
      resolve: { alias: aliases },
      build: {
        ssr: join(import.meta.dirname, 'fixtures/save-without-end.ts'),
        outDir: at('built'),
        rolldownOptions: { output: { entryFileNames: 'save.mjs' } },
      },
    })
    for (let round = 0; round < 25 || seen.size < 2; round += 1) {
      const child = spawn(process.execPath, [at('built', 'save.mjs'), note], {
        stdio: ['ignore', 'pipe', 'inherit'],
      })
      await new Promise((resolve) => child.stdout.once('data', resolve))
      await new Promise((resolve) => setTimeout(resolve, round * 0.7))
      const gone = new Promise((resolve) => child.once('exit', resolve))
      child.kill('SIGKILL')
      await gone
      const text = readFileSync(note, 'utf8')
      expect([text.length, text === whole(text.charAt(0))]).toEqual([400_000, true])
      seen.add(text.charAt(0))
    }
    expect(seen.size).toBeGreaterThan(1)
  })
})

describe('the plain file system', () => {
  test('lists and describes links as links', async () => {
    const kinds = (await files.readdir(at('vault'))).map((info) => [info.name, info.isDirectory, info.isSymbolicLink])
    expect(kinds.sort()).toEqual([
      ['Folder', true, false],
      ['a.md', false, false],
      ['dangling', false, true],
      ['link.md', false, true],
      ['way-out', false, true],
    ])
    expect(await files.exists(at('vault', 'dangling'))).toBe(false)
    expect(await files.isSameFile(at('vault', 'a.md'), at('vault', 'link.md'))).toBe(false)
  })

  test('reads files of the system, but none without an end', async () => {
    expect(await files.readFile('/proc/self/comm')).toMatch(/\S\n$/)
    for (const endless of ['/dev/zero', '/proc/self/pagemap']) {
      const link = at('vault', basename(endless))
      symlinkSync(endless, link)
      await expect(files.readFile(link)).rejects.toThrow(`Not a regular file: ${link}`)
    }
  })

  test('deletes a link to a folder and not the folder', async () => {
    await files.deleteFile(at('vault', 'way-out'))
    await files.deleteFile(at('vault', 'Folder'))
    expect([existsSync(at('vault', 'way-out')), existsSync(at('vault', 'Folder'))]).toEqual([false, false])
    expect(existsSync(at('outside', 'secret.md'))).toBe(true)
  })

  test('scans files only, without hidden, linked and excluded ones', async () => {
    for (const folder of ['.git', 'node_modules', 'Folder']) {
      mkdirSync(at('vault', folder), { recursive: true })
      writeFileSync(at('vault', folder, 'b.md'), '')
    }
    const found = await files.scanDir(at('vault'), ['node_modules'])
    expect(found.map((info) => info.path).sort()).toEqual([at('vault', 'Folder', 'b.md'), at('vault', 'a.md')])
  })

  test('renames without replacing', async () => {
    writeFileSync(at('vault', 'b.md'), 'b')
    await expect(files.renameNoReplace(at('vault', 'a.md'), at('vault', 'b.md'))).rejects.toMatchObject({
      code: 'EEXIST',
    })
    expect(readFileSync(at('vault', 'b.md'), 'utf8')).toBe('b')
  })

  test('moves a file to another disk with its time, and replaces none there', async () => {
    const disk = mkdtempSync('/dev/shm/test-')
    try {
      expect(statSync(disk).dev).not.toBe(statSync(base).dev)
      utimesSync(at('vault', 'a.md'), 1, 1)
      writeFileSync(join(disk, 'taken.md'), 'taken')
      const move = (name: string) => files.renameNoReplace(at('vault', 'a.md'), join(disk, name))
      await expect(move('taken.md')).rejects.toMatchObject({ code: 'EEXIST' })
      await move('a.md')
      expect(readdirSync(disk)).toEqual(['a.md', 'taken.md'])
      expect([readFileSync(join(disk, 'a.md'), 'utf8'), statSync(join(disk, 'a.md')).mtimeMs]).toEqual(['old', 1000])
      expect(existsSync(at('vault', 'a.md'))).toBe(false)
    } finally {
      rmSync(disk, { recursive: true })
    }
  })
})

describe('file access confined to a folder', () => {
  const limits = { maxReadBytes: 10, maxDirectoryEntries: 5 }

  test.each([
    ['..', ['..', 'outside', 'secret.md']],
    ['a linked folder', ['way-out', 'secret.md']],
    ['a link at the end', ['link.md']],
    ['a dangling link', ['dangling']],
  ])('refuses the way out by %s', async (_name, way) => {
    const path = join(at('vault'), ...way)
    const api = createRootFileAccess(at('vault'))
    for (const call of [api.readFile(path), api.writeFile(path, 'x'), api.copyFile(at('vault', 'a.md'), path)]) {
      await expect(call).rejects.toMatchObject({ name: 'VaultPathContainmentError', code: 'vault_path_escape' })
    }
    expect(readFileSync(at('outside', 'secret.md'), 'utf8')).toBe('secret')
  })

  test('reads and lists up to its limits', async () => {
    const api = createRootFileAccess(at('vault'), limits)
    await api.writeFile(at('vault', 'Folder', 'new', 'b.md'), '0123456789')
    expect(await api.readFile(at('vault', 'Folder', 'new', 'b.md'))).toBe('0123456789')
    expect(await api.readStableFileBytes!(at('vault', 'a.md'))).toEqual(new Uint8Array(Buffer.from('old')))
    expect(await api.readdir(at('vault'))).toHaveLength(5)
    writeFileSync(at('vault', 'b.md'), '0123456789+')
    await expect(api.readFileBytes(at('vault', 'b.md'))).rejects.toThrow('file_read_limit')
    await expect(api.readStableFileBytes!(at('vault', 'b.md'))).rejects.toThrow('file_read_limit')
    await expect(api.readdir(at('vault'))).rejects.toThrow('directory_read_limit')
    expect(() => createRootFileAccess(at('vault'), { ...limits, maxReadBytes: 0.5 })).toThrow('invalid_file_limits')
  })
})

describe('owned file work', () => {
  test.each([
    ['the whole disk', '/', 'invalid_sync_root'],
    ['a relative path', 'notes', 'invalid_sync_root'],
    ['an overlong path', `/${'a'.repeat(4096)}`, 'invalid_sync_root'],
    ['a path with a zero byte', '/a\0b', 'invalid_sync_root'],
    ['a file', at('vault', 'a.md'), 'unstable_sync_root'],
    ['a missing folder', at('missing'), 'ENOENT'],
  ])('%s is no root', async (_name, path, message) => {
    await expect(inspectSyncRoot(path)).rejects.toThrow(message)
  })

  test('keeps others out and ends when another folder takes the place of the root', async () => {
    const order: string[] = []
    let other: Promise<unknown> = Promise.resolve()
    const work = runOwnedFileWork(at('vault'), async (api) => {
      other = createLockedFileApi()
        .readdir(at('vault'))
        .then(() => order.push('other'))
      await api.writeFile(at('vault', 'a.md'), 'owned')
      order.push('owned')
      renameSync(at('vault'), at('moved'))
      mkdirSync(at('vault'))
      await api.writeFile(at('vault', 'b.md'), 'lost')
    })
    await expect(work).rejects.toThrow('file_work_root_changed')
    await other
    expect(order).toEqual(['owned', 'other'])
    expect(readdirSync(at('vault'))).toEqual([])
  })

  test('a closed session fails its job though the last call went well, and waits for calls under way', async () => {
    const session = new FileWorkSession(() => {})
    let late: Promise<unknown> = Promise.resolve()
    const job = session.run(files, async (view) => {
      await view.writeFile(at('vault', 'a.md'), 'new')
      late = view.writeFile(at('vault', 'b.md'), 'b').catch((error: Error) => error.message)
      void session.close()
    })
    await expect(job).rejects.toMatchObject({ code: 'file-work-revoked', message: 'Sync account: file-work-revoked' })
    expect(await late).toBe('Sync account: file-work-revoked')
    await expect(session.run(files, () => 1)).rejects.toThrow('file-work-revoked')
  })
})
