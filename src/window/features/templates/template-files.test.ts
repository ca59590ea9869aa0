import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { notesController } from '#core/notes/index.ts'
import { createFakeBridge, type FakeBridge } from '#core/testing/fake-bridge.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { openIndexDatabase, type IndexDatabase } from '#main/database/index.ts'
import { fillFromFolderTemplate } from './folder-templates.ts'
import { parseStartupTemplates } from './startup-templates.ts'
import { templatesApi } from './templates-api.ts'

const FOLDER = 'Templates - Yorv'
let index: IndexDatabase

beforeEach(() => {
  for (const kind of ['log', 'warn', 'error'] as const) vi.spyOn(console, kind).mockImplementation(() => {})
  index = openIndexDatabase(':memory:')
})
afterEach(() => {
  index.getDb().close()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

async function openVault(notes: Record<string, string>): Promise<FakeBridge> {
  const fake = createFakeBridge({ vaultPath: '/v', notes, index })
  vi.stubGlobal('window', { appBridge: fake.bridge })
  appStore.setState({ ...appStore.getInitialState(), vaultPath: '/v' }, true)
  await notesController.refreshVault()
  return fake
}

test('templates are the notes of their folder, told by their first heading', async () => {
  await openVault({
    [`${FOLDER}/Ideas.markdown`]: `### ${'long '.repeat(30)}\r\n`,
    [`${FOLDER}/Plain.md`]: 'text\n# no',
    [`${FOLDER}/Loud.MD`]: '',
    [`${FOLDER}/Deep/Other.md`]: '',
    'Note.md': '',
  })
  const { templates } = await templatesApi.index()
  expect(templates?.map(({ name, description }) => [name, description])).toEqual([
    ['Ideas', 'long '.repeat(20)],
    ['Plain', ''],
  ])
  expect(templatesApi.folders()).toEqual([FOLDER, `${FOLDER}/Deep`])
})

test('the built-in templates take the place of none', async () => {
  const { files, arriveBeforeWrite } = await openVault({ [`${FOLDER}/Meeting Notes.md`]: 'mine' })
  arriveBeforeWrite(`/v/${FOLDER}/Project Brief.md`, 'theirs')
  expect(await templatesApi.initialize()).toEqual({ success: true, created: 6 })
  expect(files.get(`/v/${FOLDER}/Project Brief.md`)).toBe('theirs')
  expect(files.get(`/v/${FOLDER}/Meeting Notes.md`)).toBe('mine')
  expect(files.get(`/v/${FOLDER}/Reading Notes.md`)).toBe(
    '# {{title}}\n\n**Date read:** {{date}}\n**Author:**\n**Rating:** /5\n\n## Summary\n\n\n' +
      '## Key Takeaways\n1. \n2. \n3. \n\n## Favorite Quotes\n> \n\n## How this applies to me\n',
  )
  expect((await templatesApi.index()).templates).toHaveLength(7)
})

test('a template is saved under a free name only, and never over words that came meanwhile', async () => {
  const taken = { success: false, error: 'A template named "Plan" already exists' }
  const { files } = await openVault({ [`${FOLDER}/Plan.md`]: 'plan\r\n', [`${FOLDER}/Call.md`]: 'call' })
  expect(await templatesApi.update('Plan', 'new')).toEqual(taken)
  expect(await templatesApi.update('a/b:c.md', 'new')).toMatchObject({ path: `/v/${FOLDER}/a-b-c.md.md` })

  const [, call, plan] = (await templatesApi.index()).templates!
  expect(await templatesApi.update('Plan', 'new', call)).toEqual(taken)
  expect(await templatesApi.update('Trip', 'trip\n', plan)).toMatchObject({ path: `/v/${FOLDER}/Trip.md` })
  files.set(call!.path, 'call them')
  expect(await templatesApi.update('Call', 'new', call)).toMatchObject({ success: false })
  expect([...files.values()].sort()).toEqual(['call them', 'new', 'trip\r\n'])
})

test.each([
  ['', 'Inbox/Plan- 3-4.md'],
  ['.', 'Plan- 3-4.md'],
  ['New/Deep', 'New/Deep/Plan- 3-4.md'],
])('a note made in "%s", once only', async (targetFolder, place) => {
  const { files } = await openVault({ 'Inbox/a.md': '' })
  const template = { name: 'T', path: '', description: '', content: '# {{title}} as {{file.title}} in {{file.folder}}' }
  const create = () => templatesApi.create(template, { title: 'Plan: 3/4', targetFolder })
  expect(await create()).toEqual({ success: true, path: `/v/${place}` })
  expect(files.get(`/v/${place}`)).toBe(`# Plan: 3/4 as Plan- 3-4 in ${targetFolder}`)
  expect(await create()).toEqual({ success: false, error: 'A note with this name already exists' })
})

test.each([
  [null, []],
  ['', []],
  ['{"a": "b"}', []],
  ['[broken', []],
  ['["a.md", 4, "/v/b.md"]', ['a.md', '/v/b.md']],
])('startup templates in %s', (setting, paths) => {
  expect(parseStartupTemplates(setting)).toEqual(paths)
})

test('a new note starts from the template of the innermost folder, with what was typed meanwhile below it', async () => {
  const { files } = await openVault({
    'T/All.md': 'all',
    'T/Call.md': '# {{title}}\r\n',
    'Calls/Ann.md': '',
    'Calls/Ben.md': 'mine',
    'Callsign.md': '',
  })
  const folderTemplates = [
    { folder: '.', template: 'T/All.md' },
    { folder: 'Calls/', template: 'T/Call.md' },
  ]
  settingsStore.setState(({ settings }) => ({
    settings: { ...settings, 'files.folderTemplates': JSON.stringify(folderTemplates) },
  }))
  const notes = ['/v/Calls/Ann.md', '/v/Calls/Ben.md', '/v/Callsign.md']
  for (const path of notes) await fillFromFolderTemplate(path)
  expect(notes.map((path) => files.get(path))).toEqual(['# Ann\n', '# Ben\nmine', 'all'])

  files.set('/v/Calls/Ann.md', '# Ann\nHello')
  await notesController.rename('/v/Calls/Ann.md', 'Anna')
  await expect.poll(() => files.get('/v/Calls/Anna.md')).toBe('# Anna\nHello')
})
