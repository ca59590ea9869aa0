import { createHash } from 'node:crypto'
import { cpSync, mkdirSync, renameSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createTestDisk } from '#tests/test-disk.ts'
import { type IndexDatabase, openIndexDatabase } from '../database/index.ts'
import { createIndexing, type Indexing } from '../indexing/indexing.ts'
import { holdsNotes } from './follow-folder.ts'
import { BACKUP_MARK, findAwayDisks, knowVault } from '../vault/files/index.ts'
import type { Context } from './context.ts'
import { createSyncWriteMarks } from './sync-write-marks.ts'
import { createVaultWatcher, type VaultWatcher } from './vault-watcher.ts'

/** Files that the next look does not find. */
const missing = vi.hoisted(() => new Set<string>())
vi.mock(import('../vault/files/index.ts'), async (original) => {
  const module = await original()
  const createLocalFileSystem: typeof module.createLocalFileSystem = () => {
    const files = module.createLocalFileSystem()
    const stat: typeof files.stat = async (path) => {
      if (missing.delete(path)) throw Object.assign(new Error('ENOENT'), { code: 'ENOENT' })
      return files.stat(path)
    }
    return { ...files, stat }
  }
  return { ...module, createLocalFileSystem, isOnNetwork: () => network.isUsed }
})
/** A network disk reports nothing of what other machines do. Some disks find files in any letter case. */
const network = vi.hoisted(() => ({ isUsed: false, isCaseless: false }))
vi.mock(import('node:fs'), async (original) => {
  const fs = await original()
  const watch = ((path: string, hear: (...event: unknown[]) => void) =>
    fs.watch(path, (...event) => network.isUsed || hear(...event))) as typeof fs.watch
  const lstatSync = ((path: string, how: object) => {
    const [folder, name] = [dirname(path), basename(path)]
    const isSame = (other: string) => other.toLowerCase() === name.toLowerCase()
    const listed = network.isCaseless && fs.existsSync(folder) ? fs.readdirSync(folder).find(isSame) : undefined
    return fs.lstatSync(listed ? join(folder, listed) : path, how)
  }) as typeof fs.lstatSync
  return { ...fs, lstatSync, watch }
})

let parent: string
let vault: string
let index: IndexDatabase
let indexing: Indexing
let watcher: VaultWatcher
let events: string[]
let pendingRenames: Set<string>
let excludedFolders: string | undefined
const marks = createSyncWriteMarks()
const at = (name: string) => join(vault, name)

beforeEach(() => {
  parent = tempFolder()
  // Only folders inside of the vault can be excluded.
  vault = join(parent, 'node_modules/vault')
  mkdirSync(vault, { recursive: true })
  index = openIndexDatabase(':memory:')
  events = []
  pendingRenames = new Set()
  excludedFolders = undefined
  const embeddings = {
    isEmbeddingModelReady: () => false,
    getModelState: () => ({ modelReady: false, isDownloading: false, failure: '' }),
    embedText: async () => new Float32Array(),
    warmUpEmbeddings: async () => {},
    reviveEmbeddings: async () => {},
    stopEmbeddingProcess() {},
  }
  const pages = {
    broadcast: (name: string, { path }: { path?: string }) =>
      /^(file|vault)-/.test(name) && events.push(`${name} ${path?.slice(vault.length + 1)}`),
  }
  indexing = createIndexing({ index, getVaultPath: () => vault, embeddings })
  watcher = createVaultWatcher({
    index,
    indexing,
    getSetting: ((key: string, fallback: unknown) => {
      const settings: Record<string, unknown> = {
        'advanced.fileWatcherDelay': 50,
        'files.excludedFolders': excludedFolders,
      }
      return settings[key] ?? fallback
    }) as Context['getSetting'],
    pages: pages as unknown as Context['pages'],
    pendingRenames,
    ...marks,
  })
})
afterEach(() => {
  watcher.stopWatching()
  knowVault(
    () => null,
    () => true,
  )
  index.getDb().close()
  vi.restoreAllMocks()
})

function addNote(name: string): string {
  mkdirSync(join(at(name), '..'), { recursive: true })
  writeFileSync(at(name), '')
  index.upsertNote({ path: at(name), title: name, created: 1, modified: 1 })
  index.addAttachment(at(name), 'a.png', at('a.png'), 'image', 1)
  return at(name)
}

/** Since silence cannot be waited for, each round ends with a file whose event must come last. */
async function eventsOf(work: () => void): Promise<string[]> {
  events.length = 0
  work()
  await new Promise((resolve) => setTimeout(resolve, 100))
  const last = `last ${Math.random()}.md`
  writeFileSync(at(last), '')
  await vi.waitFor(() => expect(events).toContain(`file-added ${last}`))
  return events.slice(0, -1)
}

test('windows hear of what others do to the vault', async () => {
  for (const name of ['old.md', 'folder/inner.md', 'away/one.md', 'away/deep/two.md']) addNote(name)
  expect(await watcher.startWatching(vault)).toBe(true)

  const first = await eventsOf(() => {
    // The user unpacks a backup, which is only for sync another folder.
    mkdirSync(dirname(at(BACKUP_MARK)))
    writeFileSync(at(BACKUP_MARK), '')
    writeFileSync(at('new.md'), 'a')
    writeFileSync(at('new.md'), 'ab')
    writeFileSync(at('saved.tmp'), 'saved by renaming')
    renameSync(at('saved.tmp'), at('old.md'))
    writeFileSync(at('plain.txt'), '')
    for (const folder of ['.hidden', 'node_modules', 'more/deeper']) mkdirSync(at(folder), { recursive: true })
    for (const folder of ['.hidden', 'node_modules', 'more/deeper']) writeFileSync(at(`${folder}/a.md`), '')
  })
  expect(first.toSorted()).toEqual([
    'file-added more',
    'file-added more/deeper',
    'file-added more/deeper/a.md',
    'file-added new.md',
    'file-changed old.md',
  ])

  const second = await eventsOf(() => {
    renameSync(at('away'), join(parent, 'away'))
    rmSync(at('folder/inner.md'))
    writeFileSync(at('more/deeper/b.md'), '')
  })
  expect(second.toSorted()).toEqual([
    'file-added more/deeper/b.md',
    'file-deleted away',
    'file-deleted away/deep',
    'file-deleted away/deep/two.md',
    'file-deleted away/one.md',
    'file-deleted folder/inner.md',
  ])
  expect(index.listNotePathsAndTitles().map(({ path }) => path)).toEqual([at('old.md')])
})

test('names of listed files are known wherever they are, and nobody waits for the list', async () => {
  mkdirSync(at('Photos'), { recursive: true })
  for (const name of ['one.jpg', 'two.jpg.yorv-lock']) writeFileSync(at(`Photos/${name}`), '')
  const starting = watcher.startWatching(vault)
  expect((await watcher.nameCheck())('one.jpg')).toBe(false)
  await starting
  const isKnown = await watcher.nameCheck()
  expect(['one.jpg', 'two.jpg', 'three.jpg'].map(isKnown)).toEqual([true, true, false])
})

test('files that no list shows are found as notes are, wherever they have gone', async () => {
  for (const name of ['Trip/talk.mp3', 'Work/Letters/talk.mp3', 'Work/Plan.docx', 'Work/.hidden.csv', 'top.csv']) {
    mkdirSync(dirname(at(name)), { recursive: true })
    writeFileSync(at(name), '')
  }
  await watcher.scanVault(vault, () => {})
  const find = async (written: string, note = 'Trip/Day.md') =>
    (await watcher.findUnlisted(written, at(note)))?.slice(vault.length + 1)
  // Before and after somebody listens.
  for (const start of [async () => {}, () => watcher.startWatching(vault)]) {
    await start()
    expect(await find('talk.mp3')).toBe('Trip/talk.mp3')
    expect(await find('talk.mp3', 'Work/Letters/a.md')).toBe('Work/Letters/talk.mp3')
    expect(await find('letters/Talk.mp3')).toBe('Work/Letters/talk.mp3')
    expect(await find('../Work/plan.docx')).toBe('Work/Plan.docx')
    expect(await find('Renamed/top.csv')).toBe('top.csv')
    for (const other of ['Trip/Plan.docx', 'Renamed/talk.mp3', 'lan.docx', 'Node.js'])
      expect(await find(other)).toBe(undefined)
  }
  renameSync(at('Work'), at('Job'))
  rmSync(at('top.csv'))
  await vi.waitFor(async () => {
    expect([await find('Plan.docx'), await find('Work/Plan.docx')]).toEqual(['Job/Plan.docx', 'Job/Plan.docx'])
    expect(await find('Renamed/top.csv')).toBe(undefined)
  })
})

test('a file that goes before it has settled is reported, too: windows may have made it', async () => {
  await watcher.startWatching(vault)
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
  await vi.waitFor(async () => {
    writeFileSync(at('brief.md'), '')
    await pause(10)
    rmSync(at('brief.md'))
    await pause(300)
    expect(events).toContain('file-deleted brief.md')
  })
})

test('a file that is missing just while another program writes it anew has not gone', async () => {
  const path = addNote('note.md')
  await watcher.startWatching(vault)
  missing.add(path)
  expect(await eventsOf(() => writeFileSync(path, 'new'))).toEqual([])
  expect([missing.size, index.getAttachmentsForNote(path).length]).toEqual([0, 1])
  expect(await eventsOf(() => writeFileSync(path, 'newer'))).toEqual(['file-changed note.md'])
})

test('what changes after the vault was listed is heard of once somebody listens', async () => {
  addNote('old.md')
  await watcher.scanVault(vault, () => {})
  writeFileSync(at('new.md'), '')
  writeFileSync(at('old.md'), 'changed')
  await watcher.startWatching(vault)
  await vi.waitFor(() => expect(events.toSorted()).toEqual(['file-added new.md', 'file-changed old.md']))
})

test('what the program does itself is no news', async () => {
  const inner = addNote('folder/inner.md')
  await watcher.startWatching(vault)
  const hash = (text: string) => createHash('sha256').update(text).digest('hex')
  const heard = await eventsOf(() => {
    pendingRenames.add(at('folder'))
    renameSync(at('folder'), at('renamed'))
    marks.markSyncWrite(at('synced.md'), hash('synced'))
    marks.markSyncWrite(at('edited.md'), hash('synced'))
    writeFileSync(at('synced.md'), 'synced')
    writeFileSync(at('edited.md'), 'edited since')
  })
  expect(heard.toSorted()).toEqual(['file-added edited.md', 'file-added renamed', 'file-added renamed/inner.md'])
  expect(index.getAttachmentsForNote(inner)).toHaveLength(1)
})

test('notes that went while nobody watched leave the index, others stay', async () => {
  const kept = [addNote('kept.md'), addNote('.yorv/inbox.md'), addNote('.hidden/note.md')]
  rmSync(addNote('gone/gone.md'))
  rmSync(kept[2]!)
  symlinkSync('/nowhere', at('dangling.md'))
  const first = watcher.startWatching(vault)
  const second = watcher.startWatching(vault)
  expect(await Promise.all([first, second])).toEqual([false, true])
  expect(
    index
      .listNotePathsAndTitles()
      .map(({ path }) => path)
      .toSorted(),
  ).toEqual(kept.toSorted())
  expect(events).toEqual([])
  const names: string[] = []
  await watcher.scanVault(vault, (entries) => names.push(...entries.map(({ name }) => name)))
  expect(names.toSorted()).toEqual(['.yorv', 'gone', 'inbox.md', 'kept.md'])
})

test('notes of an excluded folder leave the index, and what only it knows of them is there when they count again', async () => {
  const [kept, excluded] = [addNote('kept.md'), addNote('Old/Deep/excluded.md')]
  const db = index.getDb()
  const find = (table: string) => db.prepare(`SELECT path FROM ${table} ORDER BY path`).pluck().all()
  for (const path of [kept, excluded]) {
    db.prepare("INSERT INTO notes_fts (path, title, content) VALUES (?, '', 'word')").run(path)
    index.setLifecycleOverride(path, 'idle')
  }
  excludedFolders = 'Old'
  for (let start = 0; start < 2; start++) {
    await watcher.scanVault(vault, () => {})
    await watcher.startWatching(vault)
    expect([find('notes'), find('notes_fts')]).toEqual([[kept], [kept]])
  }
  watcher.stopWatching()
  excludedFolders = ''
  await watcher.scanVault(vault, () => {})
  expect([index.getNote(excluded)?.lifecycle_override, find('parked_rows')]).toEqual(['idle', []])
  expect(index.getAttachmentsForNote(excluded)).toHaveLength(1)
})

test('notes on a disk that is taken out leave the index until it is back, and are not taken for deleted', async () => {
  const disk = createTestDisk()
  disk.plugIn(at('Stick'))
  const [kept, trip] = [addNote('kept.md'), addNote('Stick/trip.md')]
  index.setLifecycleOverride(trip, 'idle')
  const notes = () =>
    index
      .listNotePathsAndTitles()
      .map(({ path }) => path)
      .toSorted()
  async function openAnew() {
    await vi.waitFor(() => expect(events).toContain('vault-returned undefined'))
    events.length = 0
    await watcher.scanVault(vault, () => {})
    await watcher.startWatching(vault)
  }
  await watcher.scanVault(vault, () => {})
  await watcher.startWatching(vault)
  const other = addNote('Stick/other.md')
  disk.unplug(at('Stick'))
  await openAnew()
  expect(notes()).toEqual([kept])
  // On another computer.
  rmSync(join(disk.files, 'other.md'))
  disk.plugIn(at('Stick'))
  await openAnew()
  expect([notes(), index.getNote(trip)?.lifecycle_override]).toEqual([[trip, kept], 'idle'])
  expect([trip, other].map((path) => index.getAttachmentsForNote(path).length)).toEqual([1, 0])

  // The user wants to do without the disk.
  disk.unplug(at('Stick'))
  await openAnew()
  cpSync(disk.files, at('Stick'), { recursive: true })
  await watcher.scanVault(vault, () => {})
  expect([notes(), findAwayDisks(vault)]).toEqual([[trip, kept], []])
})

test('a vault that was taken away has not lost its notes, and is heard of again once it is back', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const path = addNote('note.md')
  await watcher.startWatching(vault)
  renameSync(vault, join(parent, 'elsewhere'))
  // What a disk leaves that was taken out.
  mkdirSync(vault)
  await vi.waitFor(() => expect(events).toEqual(['file-watch-error undefined']))

  mkdirSync(at('sub'))
  await vi.waitFor(() => expect(events.at(-1)).toBe('vault-returned undefined'))
  await watcher.scanVault(vault, () => {})
  expect(await watcher.startWatching(vault)).toBe(true)
  expect(index.getNote(path)).toBeDefined()
  expect(await eventsOf(() => writeFileSync(at('sub/new.md'), ''))).toEqual(['file-added sub/new.md'])
})

test('a vault whose own disk is away is not listed as an empty one', async () => {
  const disk = createTestDisk()
  disk.plugIn(vault)
  writeFileSync(at('note.md'), 'heron')
  await watcher.startWatching(vault)
  disk.unplug(vault)
  await expect(watcher.scanVault(vault, () => {})).rejects.toThrow('not connected')
})

test('an empty folder at the start, where a disk is missing, costs no row of the index', async () => {
  rmSync(addNote('note.md'))
  expect(await watcher.startWatching(vault)).toBe(true)
  expect(index.getNote(at('note.md'))).toBeDefined()
})

test('a vault whose disk is taken out is not listed, though others leave files there, until its notes are', async () => {
  const disk = createTestDisk()
  disk.plugIn(vault)
  for (const name of ['one.md', 'two.md', 'three.md']) addNote(name)
  const list = async () => {
    const names: string[] = []
    await watcher.scanVault(vault, (entries) => names.push(...entries.map(({ name }) => name)))
    return names.toSorted()
  }
  expect(await list()).toHaveLength(3)
  knowVault(() => vault, indexing.holdsKnownNotes)
  disk.unplug(vault)
  writeFileSync(at('left behind.md'), '')
  await expect(list()).rejects.toThrow('not connected')
  expect(await holdsNotes(vault)).toBe(false)
  // One of them was deleted since.
  cpSync(disk.files, vault, { recursive: true })
  rmSync(at('two.md'))
  expect(await list()).toEqual(['left behind.md', 'one.md', 'three.md'])
  // It takes the watch that began with the listing.
  await watcher.startWatching(vault)
})

test('a folder that is replaced at once is no news to the user, whoever notices it first', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  addNote('note.md')
  for (const replace of [
    // The very same folder, as when a disk is plugged in again.
    () => renameSync(join(parent, 'elsewhere'), vault),
    () => cpSync(join(parent, 'elsewhere'), vault, { recursive: true }),
  ]) {
    await watcher.startWatching(vault)
    events.length = 0
    renameSync(vault, join(parent, 'elsewhere'))
    replace()
    await vi.waitFor(() => expect(events).toEqual(['vault-returned undefined']))
  }
})

test('a clock that is set back holds up no news', async () => {
  await watcher.startWatching(vault)
  writeFileSync(at('before.md'), '')
  const now = Date.now()
  vi.spyOn(Date, 'now').mockImplementation(() => now - 3_600_000)
  expect(await eventsOf(() => writeFileSync(at('after.md'), ''))).toContain('file-added after.md')
})

test('tasks stored under a relative path join those of the note', async () => {
  const path = addNote('a.md')
  const db = index.getDb()
  db.exec("INSERT INTO notes (path) VALUES ('a.md'), ('b.md')")
  const tasks = [
    ['1', path, 'both'],
    ['2', 'a.md', 'both'],
    ['3', 'a.md', 'only there'],
    ['4', 'b.md', 'other'],
  ]
  for (const [id, note, text] of tasks) {
    db.prepare(
      "INSERT INTO action_items (id, note_path, text, content_hash, created_at, updated_at) VALUES (?, ?, ?, '', '', '')",
    ).run(id, note, text)
  }
  await watcher.startWatching(vault)
  expect(db.prepare('SELECT id, note_path FROM action_items ORDER BY id').raw().all()).toEqual([
    ['1', path],
    ['3', path],
    ['4', at('b.md')],
  ])
  expect(
    index
      .listNotePathsAndTitles()
      .map((row) => row.path)
      .toSorted(),
  ).toEqual([path, at('b.md')])
})

test('changes by other machines on a network disk are found when the user comes back', async () => {
  for (const name of ['same.md', 'changed.md', 'gone.md', 'left/inner.md']) addNote(name)
  for (const name of ['same.md', 'changed.md']) index.noteSaved(at(name), +statSync(at(name)).mtime)
  network.isUsed = true
  onTestFinished(() => void (network.isUsed = false))
  await watcher.startWatching(vault)
  writeFileSync(at('changed.md'), 'other text')
  utimesSync(at('changed.md'), 5, 5)
  rmSync(at('gone.md'))
  rmSync(at('left'), { recursive: true })
  mkdirSync(at('new/deep'), { recursive: true })
  writeFileSync(at('new/deep/a.md'), '')
  events.length = 0
  await watcher.findUnreported()
  await vi.waitFor(() =>
    expect(events.toSorted()).toEqual([
      'file-added new',
      'file-added new/deep',
      'file-added new/deep/a.md',
      'file-changed changed.md',
      'file-deleted gone.md',
      'file-deleted left',
      'file-deleted left/inner.md',
    ]),
  )
})

test('a note whose name changes only in letter case stays one on a disk that ignores it', async () => {
  addNote('Plan.md')
  network.isCaseless = true
  onTestFinished(() => void (network.isCaseless = false))
  await watcher.startWatching(vault)
  const heard = await eventsOf(() => renameSync(at('Plan.md'), at('PLAN.md')))
  expect(heard.toSorted()).toEqual(['file-added PLAN.md', 'file-deleted Plan.md'])
  expect(index.getNotesCount()).toBe(0)
})
