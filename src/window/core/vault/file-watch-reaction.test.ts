import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { VaultEntry } from '#shared/channels/index.ts'
import { noteRecords, type NoteRecord } from '../note-files/note-records.ts'
import { createRefreshBus } from './refresh-bus.ts'
import { keepKnownFields, removeNotes } from '../workspace/note-list.ts'
import { startFileWatchReaction, type FileWatchDependencies } from './file-watch-reaction.ts'
import type { FileWatcherPort, KnownRow } from './file-watcher-port.ts'
import { createVaultFileEvents } from './vault-file-events.ts'
import { errorWithCode } from '#shared/result.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: 5000 })
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const entry = (path: string, modified = 1000, isDirectory = false): VaultEntry => ({
  path,
  name: path.slice(path.lastIndexOf('/') + 1),
  isDirectory,
  modified: new Date(modified),
  created: new Date(1),
  size: 1,
})
const row = (path: string, modified: number, indexed: number | null): KnownRow => ({
  path,
  title: path.slice(path.lastIndexOf('/') + 1, -3),
  created: 1,
  modified,
  quick_capture: 0,
  lifecycle_override: null,
  indexed_modified: indexed,
  activated: null,
})

function start(disk: VaultEntry[], rows: KnownRow[] = [], port: FileWatcherPort = {}) {
  const log: string[] = []
  const handlers: Record<string, (payload: any) => void> = {}
  const on = (name: string) => (handler: (payload: any) => void) => (
    (handlers[name] = handler),
    () => delete handlers[name]
  )
  const adapter: FileWatcherPort = {
    native: {
      isAvailable: () => true,
      startWatching: async () => (log.push('watch'), true),
      onFileWatchError: on('error'),
      onFileAdded: on('added'),
      onFileChanged: on('changed'),
      onFileDeleted: on('deleted'),
      onFileRenamed: on('renamed'),
      ...port.native,
    },
    notes: {
      getAll: async () => rows,
      find: async (path) => rows.find((known) => known.path === path) ?? null,
      bulkUpsert: async (records) =>
        void log.push(`upsert ${records.length > 3 ? records.length : records.map(({ path }) => path)}`),
      delete: async (path) => void log.push(`forget ${path}`),
      ...port.notes,
    },
    fs: {
      scanVault: async () => disk,
      inspectFile: async (path) => {
        const found = disk.find((known) => known.path === path)
        return found ? { ...found, isSymbolicLink: false, changeToken: '' } : null
      },
      ...port.fs,
    },
    indexes: {
      indexNoteContent: async (path, title) =>
        void log.push(`index ${path}${title.includes('.') ? ` as ${title}` : ''}`),
      indexNotes: async (notes) => void log.push(...notes.map(({ path }) => `index ${path}`)),
    },
  }
  let records: NoteRecord[] = []
  const bus = createRefreshBus()
  const dependencies: FileWatchDependencies = {
    events: createVaultFileEvents({ adapter }),
    notes: {
      replaceNotes: (next) => void (records = keepKnownFields(records, next)),
      mergeNotes: (next) => void (records = noteRecords.merge(records, next)),
      reconcileNotes: (next) => void (records = noteRecords.reconcile(records, next)),
      applyFileChanges(changes) {
        log.push(`changed ${changes.map(({ path, activate }) => path + (activate ? '!' : ''))}`)
        records = noteRecords.applyFileChanges(records, changes)
      },
      removePaths: (paths) => void (records = removeNotes(records, paths)),
      renameInStore: ([move]) =>
        void (records = records.map((record) => (record.path === move!.from ? { ...record, path: move!.to } : record))),
      refreshVault: async () => void log.push('list all'),
      moveToBucket: async (path) => (log.push(`activate ${path}`), null),
    },
    getNotes: () => records,
    isAutoActivating: () => true,
    refreshBus: bus,
    noteMoveEvents: { subscribe: () => () => {} },
    reloadTasks: () => log.push('tasks'),
    followBoards: () => {},
    refreshTags: () => {},
    showError: (message) => log.push(message),
  }
  const stop = startFileWatchReaction('/v', dependencies)
  return {
    log,
    bus,
    stop,
    send: (name: string, payload: unknown) => handlers[name]!(payload),
    paths: () => records.map(({ path }) => path),
    locked: () => records.filter((record) => record.protected).map(({ path }) => path),
    created: () => records.map((record) => +record.created),
    modified: () => records.map((record) => +record.modified),
    change: (changes: Partial<NoteRecord>) => (records = records.map((record) => ({ ...record, ...changes }))),
    logged: () => log.splice(0),
  }
}

const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

test('until the disk is listed, folders with nothing but protected files count as locked', async () => {
  const rows = ['Safe/a.md.yorv-lock', 'Safe/more/b.md.yorv-lock', 'Work/own.md.yorv-lock', 'Mixed/c.md.yorv-lock']
  let list = (_disk: VaultEntry[]) => {}
  const { locked } = start(
    [],
    [...rows, 'Mixed/d.md'].map((path) => row(`/v/${path}`, 1, 1)),
    { fs: { scanVault: () => new Promise((resolve) => (list = resolve)) } },
  )
  await settle()
  expect(locked()).toEqual(['/v/Safe'])
  list([entry('/v/Safe', 1, true)])
  await settle()
  expect(locked()).toEqual([])
})

test('the start reads only what was changed while the program was closed', async () => {
  const disk = [
    entry('/v/f', 1, true),
    ...['same', 'edited', 'new', 'unread'].map((name) => entry(`/v/f/${name}.md`)),
    entry('/v/Mind.brain'),
    entry('/v/a.png'),
  ]
  disk.push({ ...entry('/v/huge.md'), size: 2 ** 25 })
  const rows = [
    row('/v/f/same.md', 1000, 1000),
    row('/v/f/edited.md', 900, 900),
    row('/v/f/unread.md', 1000, null),
    row('/v/Mind.brain', 1000, null),
    row('/v/huge.md', 1000, null),
    row('/v/gone.md', 1, 1),
  ]
  const { logged, paths } = start(disk, rows)
  await settle()
  expect(paths()).toEqual(disk.map(({ path }) => path))
  expect(logged()).toEqual([
    'upsert /v/f/edited.md,/v/f/new.md,/v/a.png',
    'index /v/f/edited.md',
    'index /v/f/new.md',
    'index /v/f/unread.md',
    'index /v/Mind.brain',
    'watch',
  ])
})

test('a saved note is as old as its first file', async () => {
  const born = (path: string, created: number) => ({ ...entry(path), created: new Date(created) })
  const { created, send } = start([born('/v/saved.md', 1000), born('/v/new.md', 900)], [row('/v/saved.md', 1000, 1000)])
  await settle()
  expect(created()).toEqual([1, 900])
  send('added', born('/v/saved.md', 2000))
  await settle(300)
  expect(created()).toEqual([1, 900])
})

test('a vault of any size is handed over in slices', async () => {
  const { logged } = start(Array.from({ length: 1200 }, (_, at) => entry(`/v/${at}.png`)))
  await settle()
  expect(logged()).toEqual(['upsert 500', 'upsert 500', 'upsert 200', 'watch'])
})

test('changes of one note come together, and take it out of the inbox', async () => {
  const { logged, send, change } = start([entry('/v/a.md')], [row('/v/a.md', 1000, 1000)])
  await settle()
  logged()
  change({ lifecycle_override: 'inbox', name: 'a.md' })
  for (let time = 0; time < 50; time++) send('changed', entry('/v/a.md', 2000 + time))
  await settle(300)
  expect(logged()).toEqual(['changed /v/a.md!', 'activate /v/a.md', 'index /v/a.md'])
})

test('a file that comes and goes is never shown, and later ones are', async () => {
  const { logged, send, paths } = start([])
  await settle()
  logged()
  send('added', entry('/v/short/a.md'))
  send('deleted', { path: '/v/short' })
  await settle(300)
  expect([paths(), logged()]).toEqual([[], ['tasks']])
  send('added', entry('/v/b.md'))
  send('added', entry('/v/c.md'))
  await settle(300)
  expect([paths(), logged()]).toEqual([
    ['/v/b.md', '/v/c.md'],
    ['upsert /v/b.md,/v/c.md', 'index /v/b.md', 'index /v/c.md'],
  ])
  send('added', entry('/v/Secret/folder.yorv-keys'))
  expect(logged()).toEqual(['list all'])
})

/** Returns a promise that the test resolves, to act like a slow disk. */
function hold() {
  let release = () => {}
  const held = new Promise<void>((resolve) => (release = resolve))
  return { held, release }
}

test('a list undoes nothing that happens while it is read', async () => {
  const { held, release } = hold()
  const old = [entry('/v/a.md'), entry('/v/b.md'), entry('/v/gone/c.md')]
  const { send, paths, modified, logged } = start([], [row('/v/a.md', 1000, 1000), row('/v/b.md', 1000, 1000)], {
    fs: { scanVault: async () => (await held, old) },
  })
  send('added', entry('/v/new.md'))
  send('changed', entry('/v/b.md', 2000))
  send('deleted', { path: '/v/a.md' })
  send('deleted', { path: '/v/gone' })
  send('added', entry('/v/gone/again.md'))
  await settle(1000)
  release()
  await settle(1000)
  expect(paths()).toEqual(['/v/b.md', '/v/new.md', '/v/gone/again.md'])
  expect(modified()[0]).toBe(2000)
  expect(logged().filter((line) => /new|again/.test(line))).toEqual([
    'upsert /v/new.md,/v/gone/again.md',
    'index /v/new.md',
    'index /v/gone/again.md',
  ])
})

test('what a deleted folder held leaves the list in one step', async () => {
  const names = ['/v/f/a.md', '/v/f/b.md', '/v/f', '/v/c.md']
  const { send, paths, logged } = start(names.concat('/v/d.md').map((path) => entry(path, 1000, path === '/v/f')))
  await settle()
  logged()
  for (const path of names) send('deleted', { path })
  await settle(300)
  expect([paths(), logged()]).toEqual([['/v/d.md'], ['tasks']])
})

test('notes that arrive while another one goes are indexed', async () => {
  const { held, release } = hold()
  // The index already has all notes of the vault itself.
  const bulkUpsert = (records: unknown[]) => (records.length ? held : Promise.resolve())
  const { send, logged } = start([entry('/v/old.md')], [row('/v/old.md', 1000, 1000)], { notes: { bulkUpsert } })
  await settle()
  logged()
  for (const name of ['a', 'b']) send('added', entry(`/v/${name}.md`))
  await settle(300)
  send('deleted', { path: '/v/old.md' })
  release()
  await settle(300)
  expect(logged().toSorted()).toEqual(['index /v/a.md', 'index /v/b.md', 'tasks'])
})

test('a folder that comes back is indexed again, also what comes while the index is asked for its first notes', async () => {
  const files = ['a', 'b', 'c'].map((name) => entry(`/v/f/${name}.md`))
  const { held, release } = hold()
  const findAll = async () => (await held, [])
  const rows = files.map(({ path }) => row(path, 1000, 1000))
  const { send, logged, paths } = start(files, rows, { notes: { findAll } })
  await settle()
  for (const { path } of files) send('deleted', { path })
  await settle(300)
  logged()
  send('added', files[0])
  await settle(300)
  for (const file of files.slice(1)) send('added', file)
  // This one goes once more.
  send('deleted', { path: '/v/f/a.md' })
  release()
  await settle(600)
  expect(paths()).toEqual(['/v/f/b.md', '/v/f/c.md'])
  expect(logged()).toEqual(['tasks', 'upsert /v/f/b.md,/v/f/c.md', 'index /v/f/b.md', 'index /v/f/c.md'])
})

test('a note that another program deletes and makes anew is as new as its file', async () => {
  const { send, modified } = start([entry('/v/a.md')], [row('/v/a.md', 1000, 1000)])
  await settle()
  // Both events come together and are reported as one new file.
  send('added', entry('/v/a.md', 2000))
  await settle(300)
  expect(modified()).toEqual([2000])
})

test('a changed note that the listing has missed is added', async () => {
  const { send, paths } = start([entry('/v/a.md')])
  await settle()
  send('changed', entry('/v/b.md'))
  await settle(600)
  expect(paths()).toEqual(['/v/a.md', '/v/b.md'])
})

test('a renamed note leaves nothing under its old path', async () => {
  const { send, paths, logged } = start([entry('/v/a.md')], [row('/v/a.md', 1000, 1000)])
  await settle()
  logged()
  send('renamed', { oldPath: '/v/a.md', newPath: '/v/b.md' })
  await settle()
  expect([paths(), logged()]).toEqual([['/v/b.md'], ['tasks', 'forget /v/a.md', 'upsert /v/b.md', 'index /v/b.md']])
})

test('a new note at the path that this window has just moved another one from stays there', async () => {
  const { send, paths } = start([entry('/v/a.md'), entry('/v/x/a.md')])
  await settle()
  const before = paths()
  send('renamed', { oldPath: '/v/a.md', newPath: '/v/x/a.md', isAnswer: true })
  await settle()
  expect(paths()).toEqual(before)
})

test('sync refreshes the notes that it names', async () => {
  const disk = [entry('/v/a.md')]
  const { bus, paths, logged } = start(disk)
  await settle()
  logged()
  disk.push(entry('/v/x/b.md'))
  expect(await bus.refresh('/other', ['/v/x/b.md'])).toBe(false)
  await bus.refresh('/v', ['/v/x/b.md', '/v/.yorv/c.md', '/v/gone.md', '/v/x/b.md'])
  expect([paths(), logged()]).toEqual([
    ['/v/a.md', '/v/x', '/v/x/b.md'],
    ['upsert /v/x/b.md', 'index /v/x/b.md'],
  ])
  await expect(bus.refresh('/v', ['/elsewhere/a.md'])).rejects.toThrow('outside')
})

test.each([
  ['ENOENT', 'folder is gone'],
  ['EACCES', 'no permission to read the vault folder'],
  ['EIO', 'reports errors'],
  ['ENOTCONN', 'is not connected'],
])('a vault that fails at the start with %s is told as that', async (code, said) => {
  const scanVault = () => Promise.reject(errorWithCode(code, code))
  const { logged } = start([], [], { fs: { scanVault }, native: { startWatching: async () => false } })
  await settle()
  expect(new Set(logged())).toEqual(new Set([expect.stringContaining(said)]))
})

test('only failures of this vault are told, and nothing after its end', async () => {
  const { send, logged, stop } = start([], [], { native: { startWatching: async () => false } })
  await settle()
  expect(logged()).toEqual([expect.stringContaining('could not be checked')])
  send('error', { vaultPath: '/other' })
  stop()
  expect(logged()).toEqual([])
})
