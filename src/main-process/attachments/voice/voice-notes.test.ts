import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { openIndexDatabase, type IndexDatabase } from '../../database/index.ts'
import { createLockedFileApi } from '../../vault/files/index.ts'
import { createVoiceNotes } from './voice-notes.ts'

let vault: string
let index: IndexDatabase
let openVault: string
const memo = {
  audioBytes: new Uint8Array(8),
  mimeType: 'audio/webm',
  durationMs: 1000,
  recordedAt: new Date(2026, 2, 1, 9, 30).getTime(),
}
const createNotes = () =>
  createVoiceNotes({
    index,
    files: createLockedFileApi(),
    attachmentsDir: (path) => `${path}/attachments`,
    getVaultPath: () => openVault,
    assertInsideVault() {},
    indexNoteContent() {},
  })
const inVault = () => ({ ...memo, vaultPath: vault })
const noteAt = (name: string) => join(vault, 'Voice Notes', name)

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vault = openVault = tempFolder()
  index = openIndexDatabase(':memory:')
  mkdirSync(noteAt(''))
})
afterEach(() => {
  vi.restoreAllMocks()
  index.getDb().close()
})

test("a recording never becomes part of another program's note", async () => {
  writeFileSync(noteAt('2026-03-01 093000 voice.md'), 'theirs')
  const saved = await createNotes().save(inVault())
  expect(saved.notePath).toBe(noteAt('2026-03-01 093000 voice (1).md'))
  expect(index.getAudioRecording(saved.recordingId)?.note_path).toBe(saved.notePath)
  expect(readFileSync(noteAt('2026-03-01 093000 voice.md'), 'utf8')).toBe('theirs')
})

test('a memo for a protected folder is saved beside it, also when a restart brings it back', async () => {
  writeFileSync(noteAt(PROTECTED_FOLDER_MANIFEST_NAME), '{}')
  const notes = createNotes()
  expect((await notes.save(inVault())).notePath).toBe(join(vault, '2026-03-01 093000 voice.md'))
  vi.spyOn(index, 'getNote').mockImplementationOnce(() => {
    throw new Error('interrupted')
  })
  await expect(notes.save({ ...inVault(), recordedAt: memo.recordedAt + 1000 })).rejects.toThrow('interrupted')
  expect(await notes.recover()).toBe(1)
  expect(index.getAudioRecordingsForNote(join(vault, '2026-03-01 093001 voice.md'))).toHaveLength(1)
  expect(readdirSync(noteAt(''))).toEqual([PROTECTED_FOLDER_MANIFEST_NAME])
})

test('a save that was interrupted after its note goes on with that note', async () => {
  const notes = createNotes()
  vi.spyOn(index, 'getNote').mockImplementationOnce(() => {
    throw new Error('interrupted')
  })
  await expect(notes.save(inVault())).rejects.toThrow('interrupted')
  const [name = ''] = readdirSync(noteAt(''))
  const text = `${readFileSync(noteAt(name), 'utf8')}my words`
  writeFileSync(noteAt(name), text)
  expect(await notes.recover()).toBe(1)
  expect([readdirSync(noteAt('')), readFileSync(noteAt(name), 'utf8')]).toEqual([[name], text])
  expect(index.getAudioRecordingsForNote(noteAt(name))).toHaveLength(1)
})

test('a memo that was interrupted in a folder outside the vault comes back within it', async () => {
  const outside = tempFolder()
  const notes = createNotes()
  vi.spyOn(index, 'getNote').mockImplementationOnce(() => {
    throw new Error('interrupted')
  })
  await expect(notes.save(inVault())).rejects.toThrow('interrupted')
  const [name = ''] = readdirSync(noteAt(''))
  rmSync(noteAt(''), { recursive: true })
  // Somebody else may have made this vault, with a link to where the system looks for programs.
  symlinkSync(outside, noteAt(''))
  expect(await notes.recover()).toBe(1)
  expect(readdirSync(outside)).toEqual([])
  expect(index.getAudioRecordingsForNote(join(vault, name))).toHaveLength(1)
  // A folder that the user has linked gets new memos.
  await notes.save({ ...inVault(), recordedAt: memo.recordedAt + 1000 })
  expect(readdirSync(outside)).toEqual(['2026-03-01 093001 voice.md'])
})

test('no file outside the vault is taken for a recording', async () => {
  const secret = join(tempFolder(), 'secret')
  writeFileSync(secret, 'secret')
  const notes = createNotes()
  const { notePath, audioFilePath, recordingId } = await notes.save(inVault())
  index.deleteAudioRecording(recordingId)
  expect(await notes.adopt(notePath)).toBe(true)
  index.deleteAudioRecording(index.getAudioRecordingsForNote(notePath)[0]!.id)
  rmSync(audioFilePath)
  symlinkSync(secret, audioFilePath)
  expect(await notes.adopt(notePath)).toBe(false)

  vi.spyOn(index, 'getNote').mockImplementationOnce(() => {
    throw new Error('interrupted')
  })
  const later = { ...inVault(), recordedAt: memo.recordedAt + 1000 }
  await expect(notes.save(later)).rejects.toThrow('interrupted')
  const folder = join(vault, 'attachments/audio')
  for (const name of readdirSync(folder)) {
    rmSync(join(folder, name))
    symlinkSync(secret, join(folder, name))
  }
  expect(await notes.recover()).toBe(0)
})

test('a memo stays in the vault in which it was recorded, whichever is open when it ends', async () => {
  const notes = createNotes()
  openVault = tempFolder()
  const saved = await notes.save(inVault())
  expect([readdirSync(noteAt('')).length, readdirSync(openVault)]).toEqual([1, []])
  // The index of the other vault knows nothing of it.
  expect([index.getNote(saved.notePath), await notes.recover()]).toEqual([undefined, 0])
  openVault = vault
  expect(await notes.recover()).toBe(1)
  expect(index.getAudioRecordingsForNote(saved.notePath)).toMatchObject([{ id: saved.recordingId }])
  expect(readdirSync(noteAt(''))).toHaveLength(1)
})
