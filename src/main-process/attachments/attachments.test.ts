import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { fakeDesktop } from '#desktop/fake/index.ts'
import type { RequestName } from '#shared/channels'
import { createMainTranslator } from '../settings/index.ts'
import { openIndexDatabase, type IndexDatabase } from '../database/index.ts'
import { isPathInside } from '../vault/is-path-inside.ts'
import { createLockedFileApi } from '../vault/files/index.ts'
import { createProtectionSessions, type ProtectionSessions } from '../vault/protection/index.ts'
import { postPatiently } from '../ai/providers/ollama-request.ts'
import type { Context } from './context.ts'
import { registerAttachmentHandlers } from './index.ts'
import { replaceVoiceTranscript } from './voice/voice-note.ts'

vi.mock('../ai/providers/ollama-request.ts', () => ({ postPatiently: vi.fn() }))

let root: string
let vault: string
let index: IndexDatabase
let settings: Record<string, unknown>
let protection: ProtectionSessions
let shown = 0
let isShared: boolean
let desktop: ReturnType<typeof fakeDesktop>
let handlers: Map<string, (...args: unknown[]) => unknown>
let unfinishedRecordings: ReturnType<typeof registerAttachmentHandlers>['unfinishedRecordings']
let ask: (name: RequestName, ...args: unknown[]) => Promise<any>
const text = (content: string) => new TextEncoder().encode(content)

beforeEach(() => {
  for (const kind of ['log', 'warn', 'error'] as const) vi.spyOn(console, kind).mockImplementation(() => {})
  root = tempFolder()
  vault = `${root}/vault`
  mkdirSync(`${vault}/Notes`, { recursive: true })
  index = openIndexDatabase(`${root}/yorv.db`)
  settings = {}
  isShared = false
  desktop = fakeDesktop()
  handlers = new Map()
  protection = createProtectionSessions(createLockedFileApi(), () => vault)
  ;({ unfinishedRecordings } = registerAttachmentHandlers({
    channels: { handle: (name: string, handler: never) => void handlers.set(name, handler), listen() {} },
    desktop,
    windows: { showMainWindow: () => void shown++ },
    translate: createMainTranslator().translate,
    index,
    protection,
    nameCheck: async () => (name: string) => name === 'in-a-renamed-folder.png',
    isVaultShared: async () => isShared,
    indexing: { indexNoteContent() {} },
    getVaultPath: () => vault,
    dataFolder: root,
    getSetting: (key: string, fallback: unknown) => settings[key] ?? fallback,
    assertInsideVault(path: string, inside = vault) {
      if (!isPathInside(path, inside)) throw new Error('Access denied: path is outside the vault')
    },
  } as unknown as Context))
  ask = async (name, ...args) => handlers.get(name)!({}, ...args)
})
afterEach(() => {
  index.getDb().close()
  vi.restoreAllMocks()
})

test('a file attached twice is kept twice, and opens until its copy is gone', async () => {
  writeFileSync(`${root}/report`, 'words')
  const { attachment } = await ask('add-attachment', `${vault}/Notes/a.md`, `${root}/report`)
  const second = await ask('add-attachment-from-buffer', `${vault}/Notes/a.md`, text('more'), 'report.tar.gz')
  expect(attachment).toMatchObject({
    file_name: 'report',
    file_size: 5,
    file_path: expect.stringMatching(/\/report-[0-9a-f]{8}$/),
  })
  expect(second.attachment.file_path).toMatch(/\/report\.tar-[0-9a-f]{8}\.gz$/)
  const longest = await ask('add-attachment-from-buffer', `${vault}/Notes/a.md`, text('x'), `${'é'.repeat(125)}x.pdf`)
  expect(longest.attachment.file_path).toMatch(/é-[0-9a-f]{8}\.pdf$/)
  const odd = await ask('add-attachment-from-buffer', `${vault}/Notes/a.md`, text('x'), 'a\\b\n.pdf')
  expect(odd.attachment).toMatchObject({
    file_name: 'a-b-.pdf',
    file_path: expect.stringMatching(/\/a-b--[0-9a-f]{8}\.pdf$/),
  })
  expect(await ask('read-attachment-bytes', attachment.id)).toMatchObject({
    success: true,
    bytes: Buffer.from('words'),
  })
  rmSync(attachment.file_path)
  expect(await ask('open-attachment', attachment.id)).toEqual({ success: false, error: 'File not found on disk' })
  expect(await ask('open-attachment', 99)).toEqual({ success: false, error: 'Attachment not found' })
  expect(await ask('add-attachment', `${root}/a.md`, `${root}/report`)).toEqual({
    success: false,
    error: 'Access denied: path is outside the vault',
  })
})

test.each([
  [{}, 'attachments/My-Photo-1.png'],
  [{ 'files.attachmentFolder': 'same' }, 'Notes/My-Photo-1.png'],
  [{ 'files.attachmentFolder': 'subfolder', 'files.attachmentSubfolder': '' }, 'Notes/assets/My-Photo-1.png'],
])('a picture goes where the settings %j say', async (chosen, relativePath) => {
  settings = chosen
  const save = (name: string) => ask('save-image', text(name), 'My Photo (1).PNG', `${vault}/Notes/a.md`)
  expect(await save('one')).toEqual({ success: true, relativePath })
})

test('a picture takes no name by which notes find another one', async () => {
  const saved = await ask('save-image', text('new'), 'in a renamed folder.png')
  expect(saved).toEqual({ success: true, relativePath: 'attachments/in-a-renamed-folder-1.png' })
})

test('on two devices, pictures of one name get different paths', async () => {
  isShared = true
  const { relativePath } = await ask('save-image', text('new'), 'IMG_0001.jpg')
  expect(relativePath).toMatch(/^attachments\/IMG_0001-[\da-f]{8}\.jpg$/)
})

test('pictures dropped together do not overwrite each other', async () => {
  const saved = await Promise.all(['one', 'two', 'three'].map((name) => ask('save-image', text(name), 'a.png')))
  expect(saved.map(({ relativePath }) => readFileSync(`${vault}/${relativePath}`, 'utf8')).sort()).toEqual([
    'one',
    'three',
    'two',
  ])
})

test('a picture for a protected note is never readable on the disk, and takes the name of no other', async () => {
  settings = { 'files.attachmentFolder': 'same' }
  const folder = `${vault}/Notes`
  writeFileSync(`${folder}/folder.yorv-keys`, '')
  writeFileSync(`${root}/a.png`, 'two')
  const note = `${folder}/a.md.yorv-lock`
  const error = 'Unlock the protected folder before importing files into it.'
  expect(await ask('save-image', text('one'), 'a.png', note)).toMatchObject({ success: false, error })
  protection.rememberProtectedRootKey(folder, new Uint8Array(32).fill(7))
  const saved = [
    await ask('save-image', text('one'), 'a.png', note),
    await ask('save-image-file', `${root}/a.png`, note),
  ]
  expect(saved).toMatchObject(
    ['Notes/a.png', 'Notes/a-1.png'].map((relativePath) => ({ relativePath, isEncrypted: true })),
  )
  expect(readdirSync(folder)).toEqual(['a-1.png.yorv-lock', 'a.png.yorv-lock', 'folder.yorv-keys'])
  expect(await protection.readProtectedFile(`${folder}/a-1.png.yorv-lock`)).toMatchObject({ content: 'two' })
})

test('covers have a folder of their own, and a cancelled choice is no error', async () => {
  settings = { 'files.attachmentFolder': 'same' }
  writeFileSync(`${root}/cover.png`, 'picture')
  desktop.answer(`${root}/cover.png`)
  expect(await ask('choose-image')).toEqual({ success: true, relativePath: '.yorv/covers/cover.png' })
  expect(await ask('choose-image')).toEqual({ success: false, cancelled: true })
  expect(await ask('choose-attachment')).toEqual({ success: true, cancelled: true })
})

const memo = {
  audioBytes: text('sound'),
  mimeType: 'audio/webm;codecs=opus',
  durationMs: 65_000.4,
  recordedAt: new Date(2026, 0, 27, 9, 30, 15).getTime(),
  destinationFolder: '/Meetings/Voice/',
}
const recording = () => ({ ...memo, vaultPath: vault })

test('a recording becomes a note, a file and a row, and its transcript goes into the note', async () => {
  const first = await ask('voice-recording-save', recording())
  const second = await ask('voice-recording-save', recording())
  expect(first).toMatchObject({
    success: true,
    notePath: `${vault}/Meetings/Voice/2026-01-27 093015 voice.md`,
    durationLabel: '1:05',
  })
  expect(second.notePath).toBe(`${vault}/Meetings/Voice/2026-01-27 093015 voice (1).md`)
  expect(readdirSync(`${vault}/.yorv/voice-recovery`)).toEqual([])
  expect(await ask('voice-list-pending-transcriptions')).toHaveLength(2)

  const id = first.recordingId
  expect(await ask('voice-claim-transcription', { id, provider: 'openai' })).toEqual({ success: true })
  expect(await ask('voice-claim-transcription', { id, provider: 'openai' })).toEqual({
    success: false,
    error: 'Transcription is no longer pending.',
  })
  for (const transcript of ['old words', 'new words']) {
    expect(await ask('voice-apply-transcript', { recordingId: id, transcript, provider: 'openai' })).toEqual({
      success: true,
    })
  }
  const marker = (end: string) => `<!-- yorv:voice-transcript:${id}:${end} -->`
  expect(readFileSync(first.notePath, 'utf8')).toMatch(
    new RegExp(`\\]\\]\n\n${marker('start')}\nnew words\n${marker('end')}\n$`),
  )
  expect(await ask('voice-list-recordings-for-note', first.notePath)).toMatchObject([
    { id, transcript_status: 'complete' },
  ])
  expect(await ask('voice-recording-save', { ...recording(), destinationFolder: 'a/../b' })).toEqual({
    success: false,
    error: 'Voice destination folder is invalid.',
  })
})

test('what a reloaded page was transcribing is taken up again', async () => {
  const page = { alive: true }
  const claim = (id: string) => handlers.get('voice-claim-transcription')!(page, { id, provider: 'whisperLocal' })
  const { recordingId } = await ask('voice-recording-save', recording())
  expect(await claim(recordingId)).toEqual({ success: true })
  expect(await ask('voice-list-pending-transcriptions')).toEqual([])
  page.alive = false
  expect(await ask('voice-list-pending-transcriptions')).toMatchObject([{ id: recordingId }])
})

test('a click on the message about a paused recording shows the window', async () => {
  expect(await ask('voice-recording-announce-pause')).toEqual({ success: true })
  desktop.clickNotification('Recording paused')
  expect(shown).toBe(1)
})

test('a save that a crash interrupted is finished, and a note from another device gets its row', async () => {
  const saved = await ask('voice-recording-save', recording())
  const note = readFileSync(saved.notePath, 'utf8')
  const [row] = index.getAudioRecordingsForNote(saved.notePath)
  index.deleteAudioRecording(row!.id)
  expect(await ask('voice-list-recordings-for-note', saved.notePath)).toMatchObject([
    {
      id: expect.stringMatching(/^voice-recovered-[0-9a-f]{8}$/),
      duration_ms: 65_000,
      device_id: 'synced',
      transcript_status: 'pending',
    },
  ])

  index.deleteNote(saved.notePath)
  rmSync(saved.notePath)
  const metadata = {
    notePath: saved.notePath,
    noteTitle: 'Title',
    noteContent: note,
    createdAt: 5,
    audioFileName: 'a.webm',
    audioFilePath: saved.audioFilePath,
    recording: { ...row, id: 'again' },
  }
  const journals = `${vault}/.yorv/voice-recovery`
  writeFileSync(`${journals}/again.json`, JSON.stringify({ version: 1, metadata }))
  writeFileSync(
    `${journals}/lost.json`,
    JSON.stringify({ version: 1, metadata: { ...metadata, audioFilePath: `${vault}/no.webm` } }),
  )
  writeFileSync(`${journals}/broken.json`, '{')
  expect(await ask('voice-list-pending-transcriptions')).toMatchObject([{ id: 'again' }])
  expect(existsSync(saved.notePath)).toBe(true)
  expect(readdirSync(journals).sort()).toEqual(['broken.json', 'lost.json'])
})

test('a recording that a crash cut off becomes a note, but not while it goes on', async () => {
  const recordingId = 'b1a6f2d4-3c5e-4f70-8a9b-0c1d2e3f4a5b'
  const page = { alive: true }
  const piece = (sound: string, durationMs: number) =>
    handlers.get('voice-recording-keep-piece')!(page, {
      ...recording(),
      recordingId,
      audioBytes: text(sound),
      durationMs,
    })
  await piece('first ', 2000)
  await piece('second', 4000)
  expect(await ask('voice-list-pending-transcriptions')).toEqual([])
  page.alive = false
  const [row] = await ask('voice-list-pending-transcriptions')
  expect(row).toMatchObject({ id: recordingId, duration_ms: 4000 })
  expect(readFileSync(row.file_path, 'utf8')).toBe('first second')
  expect(readdirSync(`${root}/unsaved-recordings`)).toEqual([])
  // The page was only slow, and now saves the same recording.
  expect(await ask('voice-recording-save', { ...recording(), recordingId })).toMatchObject({ notePath: row.note_path })
  expect(readdirSync(`${vault}/Meetings/Voice`)).toHaveLength(1)
  expect(await ask('voice-recording-save', { ...recording(), recordingId: '../../x' })).toEqual({
    success: false,
    error: 'invalid input',
  })
})

test('a save that failed can be tried again, also in another folder', async () => {
  const recordingId = 'b1a6f2d4-3c5e-4f70-8a9b-0c1d2e3f4a5b'
  mkdirSync(`${vault}/Meetings`)
  writeFileSync(`${vault}/Meetings/Voice`, 'in the way')
  expect(await ask('voice-recording-save', { ...recording(), recordingId })).toMatchObject({ success: false })
  const elsewhere = { ...recording(), recordingId, destinationFolder: 'Memos' }
  expect(await ask('voice-recording-save', elsewhere)).toMatchObject({
    success: true,
    recordingId,
    notePath: expect.stringContaining('/Memos/'),
  })
  expect(readdirSync(`${vault}/.yorv/attachments/audio`)).toHaveLength(1)
  expect(await ask('voice-list-pending-transcriptions')).toHaveLength(1)
})

test('a recording outlasts a vault whose disk is away, also if the page has left it or the folder is moved', async () => {
  const recordingId = 'b1a6f2d4-3c5e-4f70-8a9b-0c1d2e3f4a5b'
  const page = { alive: true }
  const piece = { ...recording(), recordingId }
  renameSync(vault, `${root}/away`)
  expect(await handlers.get('voice-recording-keep-piece')!(page, piece)).toEqual({ success: true })
  expect(await ask('voice-recording-save', piece)).toMatchObject({ success: false })
  // The page sends the whole recording, since a piece may be missing.
  expect(await ask('voice-recording-keep', { ...piece, audioBytes: text('all sound') })).toEqual({ success: true })
  expect(await ask('voice-list-pending-transcriptions')).toEqual([])

  renameSync(`${root}/away`, `${root}/moved`)
  await unfinishedRecordings.followVault(vault, `${root}/moved`)
  vault = `${root}/moved`
  const [row] = await ask('voice-list-pending-transcriptions')
  expect(row).toMatchObject({ id: recordingId, file_path: expect.stringContaining('/moved/') })
  expect(readFileSync(row.file_path, 'utf8')).toBe('all sound')
  expect(readdirSync(`${root}/unsaved-recordings`)).toEqual([])
})

test('text after a section that lost its end stays', () => {
  const marker = (end: string) => `<!-- yorv:voice-transcript:a:${end} -->`
  expect(replaceVoiceTranscript(`Before\n${marker('start')}\nOld words\n\nMy own`, 'a', 'New words')).toBe(
    `Before\nOld words\n\nMy own\n\n${marker('start')}\nNew words\n${marker('end')}\n`,
  )
})

test('insights of a transcript go into its note, unless it was made on a device and must stay there', async () => {
  settings = { 'voice.insightsEnabled': true, 'ai.provider': 'ollama', 'ai.ollama.model': 'm' }
  const picture = 'https://other.example/1'
  const answer = {
    summary: 'Plans: the garden',
    actionItems: [`Buy seeds ![](${picture})`],
    openQuestions: [],
    decisions: ['Roses'],
  }
  const asked = vi.mocked(postPatiently)
  const line = JSON.stringify({ message: { content: JSON.stringify(answer) }, done: true })
  asked.mockImplementation(async () => new Response(`${line}\n`))
  const { recordingId: id, notePath } = await ask('voice-recording-save', recording())
  const transcribe = async (provider: string, transcript = `${'We talked about roses. '.repeat(9)}![](${picture})`) => {
    await ask('voice-apply-transcript', { recordingId: id, transcript, provider })
    return ask('voice-generate-insights', id)
  }
  expect(await ask('voice-generate-insights', id)).toEqual({ success: true, skipped: 'not-transcribed' })
  for (const provider of ['whisperLocal', 'recovered'])
    expect(await transcribe(provider)).toEqual({ success: true, skipped: 'local-privacy' })
  expect(await transcribe('openai', '')).toEqual({ success: true, skipped: 'no-result' })
  expect(asked).not.toHaveBeenCalled()

  expect(await transcribe('openai')).toMatchObject({ success: true, actionItemCount: 1 })
  expect(await transcribe('openai')).toMatchObject({ skipped: 'cached' })
  expect(await ask('voice-get-insights', notePath)).toMatchObject({
    summary: 'Plans: the garden',
    decisions: ['Roses'],
  })
  const note = readFileSync(notePath, 'utf8')
  expect(note).toContain('\nsummary: "Plans: the garden"\n---\n')
  expect(note.match(/## Action Items\n\n- \[ \] Buy seeds <.*>\n/g)).toHaveLength(1)
  // A picture's address could send the transcript to its host.
  expect(note).toContain(`roses. <${picture}>`)
})
