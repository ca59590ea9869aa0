import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { openIndexDatabase, type IndexDatabase } from '#main/database/index.ts'
import { createFakeBridge } from '#core/testing/fake-bridge.ts'
import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'
import { appStore, asFileAct, turnLastAct, uiStore } from '#core/workspace/index.ts'
import { createScratchpadController } from './scratchpad-controller.ts'
import { createScratchpadStore } from './scratchpad-store.ts'

let index: IndexDatabase

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  index = openIndexDatabase(':memory:')
})
afterEach(() => {
  index.getDb().close()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

function openScratchpad(notes: Record<string, string> = {}, vaultPath: string | null = '/v') {
  const { bridge, files, arriveBeforeWrite } = createFakeBridge({ vaultPath: '/v', notes, index })
  vi.stubGlobal('window', { appBridge: bridge })
  const store = createScratchpadStore()
  const told: string[] = []
  const controller = createScratchpadController({
    getStore: () => store,
    getVaultPath: () => vaultPath,
    broadcastChanged: () => told.push('changed'),
    track: (name) => (told.push(name), true),
  })
  return { controller, files, arriveBeforeWrite, told, scratchpad: () => store.getState().scratchpad }
}

test('entries are kept, paged and deleted', async () => {
  const { controller, scratchpad, told } = openScratchpad()
  expect(await controller.create('  ')).toBeNull()
  expect(told).toEqual([])
  const entry = await controller.create(' milk\n')
  for (let at = 1; at < 150; at++) await controller.create(`entry ${at}`)
  await controller.opened()
  await controller.load(100, 100)
  expect([entry?.content, scratchpad().entries.length, scratchpad().totalCount]).toEqual(['milk', 150, 150])
  expect([await controller.delete(entry!.id), await controller.delete(entry!.id), scratchpad().totalCount]).toEqual([
    true,
    false,
    149,
  ])
})

test('a deleted entry comes back to its place, and Ctrl+Z takes back nothing that was done before', async () => {
  const { controller, scratchpad } = openScratchpad()
  for (const created of [1, 2, 3])
    index
      .getDb()
      .exec(
        `INSERT INTO scratchpad_entries (content, created_at, promoted_to) VALUES ('${created}', ${created}, '/v/a.md')`,
      )
  await controller.load()
  const before = scratchpad().entries
  await asFileAct(Promise.resolve(true), async () => 'Moved back')
  await controller.delete(before[1]!.id)
  expect(turnLastAct('undo', false)).toBe(false)
  uiStore.getState().toast?.action?.onPress()
  await vi.waitFor(() => expect(scratchpad().entries).toHaveLength(3))
  expect(scratchpad().entries).toEqual(before.map((entry) => ({ ...entry, id: expect.any(Number) })))
})

test('a jot that could not be stored is told', async () => {
  const { controller, told } = openScratchpad()
  index.getDb().exec('DROP TABLE scratchpad_entries')
  expect([await controller.create('milk'), told, uiStore.getState().toast?.message]).toEqual([
    null,
    [],
    'The jot could not be saved',
  ])
})

test('an entry becomes a note under a free name, with its text unchanged', async () => {
  const { controller, files, scratchpad, arriveBeforeWrite } = openScratchpad({ 'Inbox/x.md': '' })
  arriveBeforeWrite('/v/Inbox/2026-05-20 a-b- c- (1).md', 'theirs')
  vi.useFakeTimers({ now: Date.UTC(2026, 4, 20, 23, 59), toFake: ['Date'] })
  const promoted = []
  for (const text of ['a/b: c?', 'a-b- c-\nsecond line that is rather long indeed', 'a/b: c?']) {
    const entry = await controller.create(text)
    promoted.push(await controller.promote(entry!.id))
  }
  vi.useRealTimers()
  expect(promoted).toEqual([
    '/v/Inbox/2026-05-20 a-b- c-.md',
    '/v/Inbox/2026-05-20 a-b- c--second line that is rather long.md',
    '/v/Inbox/2026-05-20 a-b- c- (2).md',
  ])
  expect([files.get(promoted[0]!), scratchpad().entries[0]?.promoted_to]).toEqual(['a/b: c?', promoted[2]])
  expect(await openScratchpad({}, null).controller.promote(1)).toBeNull()
})

test('an entry that becomes an encrypted note leaves its words nowhere', async () => {
  const { controller, files, scratchpad } = openScratchpad({ 'Inbox/folder.yorv-keys': '' })
  const entry = await controller.create('My PIN is 4711')
  const path = await controller.promote(entry!.id)
  expect(path).toMatch(/^\/v\/Inbox\/Note \d{4}-\d\d-\d\d\.md\.yorv-lock$/)
  expect([files.get(path!), scratchpad().entries]).toEqual(['My PIN is 4711', []])
  expect(JSON.stringify(index.getDb().prepare('SELECT * FROM audit_log').all())).not.toContain('4711')
  const left = index.getDb().prepare('SELECT count(*) FROM scratchpad_entries').pluck().get()
  expect(left).toBe(0)
})

test('what is not stored yet goes along to another vault, and stays in none that was left', async () => {
  const kept = new Map<string, string>()
  const bridge = {
    findUnsavedText: async () => null,
    keepUnsavedText: async (path: string, text: string) => void kept.set(path, text),
    forgetUnsavedText: async (path: string) => void kept.delete(path),
  }
  vi.stubGlobal('window', { appBridge: bridge })
  vi.stubGlobal('addEventListener', () => {})
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const draft = new UnsavedDraft()
  await draft.load('jot')
  for (const vaultPath of ['/v', '/other']) {
    appStore.setState({ vaultPath })
    draft.write(`typed in ${vaultPath}`)
    await vi.advanceTimersByTimeAsync(1000)
    expect([...kept]).toEqual([[expect.stringContaining(vaultPath), draft.text]])
  }

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(bridge, 'keepUnsavedText').mockRejectedValueOnce(new Error('disk full'))
  for (let attempt = 0; attempt < 2; attempt++) {
    draft.write('typed on a full disk')
    await vi.advanceTimersByTimeAsync(1000)
  }
  expect([...kept.values()]).toEqual([draft.text])
})

test('what is written after a half-written text stands apart from it, unless its script has no spaces', () => {
  const draft = new UnsavedDraft(' ')
  const texts = ['call Ann', 'call Ann\n', 'ご飯', 'コーヒー', '食べた。', 'ข้าว', '밥', '']
  const found = texts.map((text) => {
    draft.write(text)
    return draft.textToGoOn
  })
  expect(found).toEqual(['call Ann ', 'call Ann\n', 'ご飯', 'コーヒー', '食べた。', 'ข้าว', '밥 ', ''])
})
