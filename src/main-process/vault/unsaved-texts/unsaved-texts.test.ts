import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { draftPath, earlyWordsPath } from '#shared/notes/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createTestDisk } from '#tests/test-disk.ts'
import { createLockedFileApi, createPathFiles, findInnerDisks } from '../files/index.ts'
import { withDeleteOriginal } from '../protection/delete-original.ts'
import { removeProtection, unlock } from '../protection/open.ts'
import { protectPath } from '../protection/protect.ts'
import { createProtectionSessions } from '../protection/index.ts'
import { createUnsavedTexts } from './unsaved-texts.ts'

/** Each look at this file fails. */
const broken = vi.hoisted(() => ({ path: '' }))
vi.mock(import('node:fs'), async (original) => {
  const fs = await original()
  const statSync = ((path: string, options: object) => {
    if (path === broken.path) throw Object.assign(new Error('EIO: i/o error'), { code: 'EIO' })
    return fs.statSync(path, options)
  }) as typeof fs.statSync
  return { ...fs, statSync }
})

/** No note is protected. */
const open = { withKeyOf: () => Promise.reject(new Error('locked')) }

test('what a crash left unsaved is sealed and opened together with its note', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const [vault, folder] = [tempFolder(), tempFolder()]
  const sessions = createProtectionSessions(createLockedFileApi(), () => vault)
  const texts = createUnsavedTexts(folder, sessions)
  const files = withDeleteOriginal(
    createLockedFileApi(),
    async (move, key) => texts.follow(move, key!),
    createPathFiles(tempFolder()),
  )
  const note = join(vault, 'Diary.md')
  const key = { targetPath: `${note}.yorv-lock`, password: 'correct horse' }
  writeFileSync(note, 'saved')

  await texts.keep(note, 'typed')
  await protectPath(files, { sourcePath: note, password: key.password })
  expect(readdirSync(folder).map((name) => readFileSync(join(folder, name), 'latin1'))).toEqual([
    expect.not.stringContaining('typed'),
  ])
  await expect(texts.find(key.targetPath)).rejects.toThrow('locked')

  const opened = await unlock(files, key, vault)
  if (opened.success) sessions.rememberProtectedRootKey(opened.rootPath, opened.dek)
  expect(await texts.find(key.targetPath)).toBe('typed')
  await removeProtection(files, key, vault)
  expect(await texts.find(note)).toBe('typed')
})

test('what was being written while somebody else locked the folder goes on in the locked files', async () => {
  const [vault, folder] = [tempFolder(), tempFolder()]
  const sessions = createProtectionSessions(createLockedFileApi(), () => vault)
  const texts = createUnsavedTexts(folder, sessions)
  const work = join(vault, 'Work')
  mkdirSync(work)
  const files = ['Plan.md', 'Sketch.excalidraw'].map((name) => join(work, name))
  for (const file of files) writeFileSync(file, 'saved')
  const password = 'correct horse'
  const api = withDeleteOriginal(createLockedFileApi(), async () => {}, createPathFiles(tempFolder()))
  await protectPath(api, { sourcePath: work, password })
  const typed = [...files, earlyWordsPath(files[0]!)]
  for (const path of typed) await texts.keep(path, 'typed')
  expect(await texts.findOfGoneNotes(vault)).toEqual([])

  const opened = await unlock(api, { targetPath: work, password }, vault)
  if (opened.success) sessions.rememberProtectedRootKey(opened.rootPath, opened.dek)
  await texts.followLocked(work)
  const locked = [...files.map((file) => `${file}.yorv-lock`), earlyWordsPath(`${files[0]}.yorv-lock`)]
  expect(await Promise.all([...locked, ...typed].map((path) => texts.find(path)))).toEqual([
    ...locked.map(() => 'typed'),
    ...typed.map(() => null),
  ])
  const kept = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'latin1'))
  expect(kept).toEqual(locked.map(() => expect.not.stringContaining('typed')))
})

test('what a crash left unsaved follows its note, and is there when the note is gone', async () => {
  const [vault, folder] = [tempFolder(), tempFolder()]
  const texts = createUnsavedTexts(folder, open)
  const at = (name: string) => join(vault, name)
  const keep = async (name: string) => {
    writeFileSync(at(name), `saved in ${name}`)
    await texts.keep(at(name), `typed into ${name}`)
  }
  for (const name of ['Moved.md', 'Gone.md', 'Moved while typing.md']) await keep(name)
  await texts.keep(draftPath(vault, 'template:Trip.md'), 'in a field')
  mkdirSync(at('Sub'))
  renameSync(at('Moved.md'), at('Sub/New.md'))
  symlinkSync(at('Gone.md'), at('Link.md'))
  expect([await texts.find(at('Sub/New.md')), await texts.find(at('Link.md'))]).toEqual(['typed into Moved.md', null])
  expect(await texts.find(at('Moved.md'))).toBe(null)

  renameSync(at('Moved while typing.md'), at('Sub/Later.md'))
  await texts.keep(at('Moved while typing.md'), 'more')
  rmSync(at('Gone.md'))
  const gone = [{ path: at('Gone.md'), text: 'typed into Gone.md' }]
  expect(await texts.findOfGoneNotes(vault)).toEqual(gone)
  expect(await texts.find(at('Sub/Later.md'))).toBe('more')
  renameSync(vault, `${vault} away`)
  mkdirSync(vault)
  expect(await texts.findOfGoneNotes(vault)).toEqual([])
})

test('words are kept while the disk of their note fails, and do not keep others from coming back', async () => {
  const vault = tempFolder()
  const texts = createUnsavedTexts(tempFolder(), open)
  const [note, gone] = [join(vault, 'Broken.md'), join(vault, 'Gone.md')]
  writeFileSync(note, 'saved')
  broken.path = note
  await texts.keep(note, 'typed')
  await texts.keep(gone, 'typed, too')
  expect(await texts.findOfGoneNotes(vault)).toEqual([{ path: gone, text: 'typed, too' }])
  broken.path = ''
  expect(await texts.find(note)).toBe('typed')
})

test('words that were typed before a note was read wait beside its other unsaved text, and come back without it', async () => {
  const vault = tempFolder()
  const texts = createUnsavedTexts(tempFolder(), open)
  const note = join(vault, 'Trip.md')
  writeFileSync(join(vault, 'Plan.md'), '')
  const early = earlyWordsPath(note)
  writeFileSync(note, 'saved')
  await texts.keep(note, 'typed')
  await texts.keep(early, 'blind')
  expect([await texts.find(note), await texts.find(early), await texts.findOfGoneNotes(vault)]).toEqual([
    'typed',
    'blind',
    [],
  ])
  await texts.forget(note)
  rmSync(note)
  expect(await texts.findOfGoneNotes(vault)).toEqual([{ path: early, text: 'blind' }])
})

test('words for a note on a disk that was taken out wait for it', async () => {
  const vault = tempFolder()
  const [place, disk] = [join(vault, 'Stick'), createTestDisk()]
  disk.plugIn(place)
  const note = join(place, 'Trip.md')
  writeFileSync(note, 'saved')
  writeFileSync(join(vault, 'Plan.md'), '')
  findInnerDisks(vault)
  disk.unplug(place)
  const texts = createUnsavedTexts(tempFolder(), open)
  await texts.keep(note, 'typed')
  expect(await texts.findOfGoneNotes(vault)).toEqual([])
  disk.plugIn(place)
  expect(await texts.find(note)).toBe('typed')
  rmSync(note)
  expect(await texts.findOfGoneNotes(vault)).toEqual([{ path: note, text: 'typed' }])
})

test.each([
  ['with another number', 'Trip.md', (dev: string, ino: string) => [`${dev}1`, ino], 'typed'],
  ['with other numbers for its files', 'Trip.md', (dev: string, ino: string) => [`${dev}1`, `${ino}1`], 'typed'],
  ['as a copy with other names', 'Other.md', (dev: string, ino: string) => [`${dev}1`, `${ino}1`], null],
  ['while the same disk has a note just like it', 'Trip.md', (dev: string, ino: string) => [dev, `${ino}1`], null],
])('words find their note when its disk comes back at another place %s', async (_how, name, numbers, found) => {
  const [before, now] = ['STICK', 'STICK1'].map((folder) => join(tempFolder(), folder))
  const texts = createUnsavedTexts(tempFolder(), open)
  mkdirSync(now!)
  const note = join(now!, name)
  writeFileSync(note, 'saved')
  const { dev, ino, size, mtimeNs } = statSync(note, { bigint: true })
  // The disk is away already when the first copy is made.
  const version = [...numbers(`${dev}`, `${ino}`), size, mtimeNs, 'other'].join(':')
  await texts.keep(join(before!, 'Trip.md'), 'typed', version)
  expect(await texts.find(note)).toBe(found)
})

test('copies by earlier versions are still read', async () => {
  const folder = tempFolder()
  const texts = createUnsavedTexts(folder, open)
  await createPathFiles(folder).write('/v/a.md', Buffer.from('typed'))
  expect([await texts.find('/v/a.md'), await texts.findOfGoneNotes(tempFolder())]).toEqual(['typed', []])
})

test('what was typed after the folder of the vault was moved is found at its new place', async () => {
  const [folder, old, moved] = [tempFolder(), join(tempFolder(), 'old'), join(tempFolder(), 'moved')]
  const texts = createUnsavedTexts(folder, open)
  mkdirSync(moved)
  writeFileSync(join(moved, 'a.md'), 'saved')
  await texts.keep(join(old, 'a.md'), 'typed')
  await texts.keep(earlyWordsPath(join(old, 'a.md')), 'blind')
  await texts.keep(draftPath(old, 'jot'), 'in a field')
  await texts.keep(`${old}er/a.md`, 'elsewhere')
  await texts.followVault(old, moved)
  const a = join(moved, 'a.md')
  const paths = [a, earlyWordsPath(a), draftPath(moved, 'jot'), join(old, 'a.md'), `${old}er/a.md`]
  const found = await Promise.all(paths.map((path) => texts.find(path)))
  expect(found).toEqual(['typed', 'blind', 'in a field', null, 'elsewhere'])
})

test('texts of gone notes are found also while another text is written or removed', async () => {
  const [vault, folder] = [tempFolder(), tempFolder()]
  const texts = createUnsavedTexts(folder, open)
  writeFileSync(join(vault, 'Other.md'), 'saved')
  await texts.keep(join(vault, 'Gone.md'), 'heron')
  // What is listed and then gone, and what is there in part.
  symlinkSync(join(folder, 'nothing'), join(folder, 'removed'))
  writeFileSync(join(folder, '.1.yorv-save'), '\0Unsaved text of {"pa')
  expect(await texts.findOfGoneNotes(vault)).toEqual([{ path: join(vault, 'Gone.md'), text: 'heron' }])
})
