import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import type { StoredSettings } from '#shared/settings'
import type { ChannelRegistry, Page } from '../channels/types.ts'
import { createSettingsStore } from './settings-store.ts'

let folder: string
const file = () => join(folder, 'settings.json')
const stored = () => JSON.parse(readFileSync(file(), 'utf8'))

beforeEach(() => {
  folder = tempFolder()
})

/** Seals differently each time, as a real one does. */
function fakeKeystore() {
  let sealed = 0
  return {
    open: true,
    available() {
      return this.open
    },
    async unlock() {
      return (this.open = true)
    },
    seal: (text: string) => Buffer.from(`${++sealed}|${text}`),
    unseal(bytes: Uint8Array) {
      const [count, text] = Buffer.from(bytes).toString().split('|')
      if (!text || !Number(count)) throw new Error('not sealed here')
      return text
    },
  }
}

function openStore(content?: unknown) {
  if (content !== undefined) writeFileSync(file(), typeof content === 'string' ? content : JSON.stringify(content))
  const keystore = fakeKeystore()
  const announced: string[] = []
  const store = createSettingsStore({
    folder,
    keystore,
    announceSynced: (page) => announced.push(page ? 'others' : 'all'),
  })
  const handlers = new Map<string, (page: Page, ...args: never[]) => unknown>()
  const saved: unknown[] = []
  const channels = {
    handle: (name: string, handler: never) => handlers.set(name, handler),
    listen: () => {},
  } as unknown as ChannelRegistry
  store.registerSettingsIpc(channels, (portable) => {
    saved.push(portable)
    if (saved.length === 1) throw new Error('a hook that fails must not spoil the save')
  })
  const save = (settings: unknown, changed?: string[]) =>
    handlers.get('save-settings')!({} as Page, settings as never, changed as never)
  const load = () => handlers.get('load-settings')!({} as Page) as StoredSettings
  return { ...store, keystore, announced, saved, save, load }
}

test.each([
  ['no file', undefined, {}, 0],
  ['a whole file', '{"a":1}', { a: 1 }, 0],
  ['stray bytes after the object', '{"a":1}\0\0', { a: 1 }, 1],
  ['a cut-off file', '{"a":1,"b', {}, 1],
  ['a list', '[1]', {}, 1],
  ['an empty file', '', {}, 1],
])('%s is read, and nothing of it is lost by the next save', async (_name, content, settings, copies) => {
  const store = openStore(content)
  expect(store.readSettingsFile()).toEqual(settings)
  await store.writePortableSettings({ 'editor.fontSize': 18 })
  await store.writePortableSettings({ 'editor.fontSize': 19 })
  expect(stored()).toEqual({ ...settings, 'editor.fontSize': 19 })
  const others = readdirSync(folder).filter((name) => name !== 'settings.json')
  expect(others.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual(Array(copies).fill(content))
})

test('settings read as their defaults until a usable value is stored', () => {
  const { getSetting } = openStore({
    'editor.fontSize': '16px',
    'files.newNoteName': '',
    'files.confirmDelete': false,
    'ai.gemini.apiKey': 'enc_v1::bm9uc2Vuc2U=',
    'ai.openai.apiKey': 'from before',
  })
  expect([
    getSetting('editor.fontSize'),
    getSetting('files.newNoteName'),
    getSetting('files.confirmDelete', true),
    getSetting('files.excludedFolders'),
    getSetting('privacy.telemetryEnabled', true),
    getSetting('ai.gemini.apiKey', null),
    getSetting('ai.openai.apiKey'),
  ]).toEqual([16, '', false, '.git, node_modules, .obsidian', true, null, 'from before'])
})

test('a window saves API keys without ever seeing them', async () => {
  const store = openStore({ 'ai.apiKey': 'enc_v1::MXxvbGQ=', 'privacy.telemetryEnabled': false, 'gone.soon': 1 })
  expect(await store.save({ 'ai.gemini.apiKey': 'secret', 'ai.openai.apiKey': '__STORED__' })).toBe(true)
  const first = stored()
  expect(first).toEqual({
    'ai.gemini.apiKey': expect.stringMatching(/^enc_v1::[\w+/]+=*$/),
    'ai.openai.apiKey': '',
    'ai.apiKey': 'enc_v1::MXxvbGQ=',
    'privacy.telemetryEnabled': false,
  })
  expect(store.getSetting('ai.gemini.apiKey')).toBe('secret')
  expect(store.load()).toEqual({
    ...first,
    'ai.gemini.apiKey': '__STORED__',
    'ai.apiKey': '__STORED__',
  })
  expect(store.saved).toEqual([{ ...first, 'ai.gemini.apiKey': 'secret', 'ai.apiKey': 'old' }])

  await store.save({ ...store.load(), 'editor.fontSize': 20 })
  expect(stored()).toEqual({ ...first, 'editor.fontSize': 20 })

  store.keystore.open = false
  await store.save({ 'ai.gemini.apiKey': 'newer', 'ai.openai.apiKey': 'new', 'editor.fontSize': 21 })
  expect(stored()).toEqual({ ...first, 'editor.fontSize': 21 })

  // Without a new key nobody is asked, as when the same font is chosen again.
  await store.save({ 'ai.gemini.apiKey': '__STORED__', 'ai.openai.apiKey': '' }, [])
  expect(store.keystore.open).toBe(false)
  // The window shows "Saved" as soon as any key is stored, also the one before.
  await store.save({ 'ai.gemini.apiKey': 'newest' }, ['ai.gemini.apiKey'])
  await expect.poll(() => store.getSetting('ai.gemini.apiKey')).toBe('newest')

  await store.save({ 'ai.gemini.apiKey': '' })
  expect(stored()['ai.gemini.apiKey']).toBe('')
  expect(await store.save(null)).toBe(false)
  expect(openStore('{}').load()).toBe(null)
})

test('keys that an earlier version stored in the clear are sealed once a keystore is there', async () => {
  const old = { 'ai.gemini.apiKey': 'clear', 'editor.fontSize': 12 }
  const without = openStore(old)
  without.keystore.open = false
  await without.migratePlaintextSecrets()
  expect(stored()).toEqual(old)

  const store = openStore()
  await store.migratePlaintextSecrets()
  expect(stored()).toEqual({ ...old, 'ai.gemini.apiKey': expect.stringMatching(/^enc_v1::/) })
  expect(store.getSetting('ai.gemini.apiKey')).toBe('clear')
})

test('synced settings change neither the local keys nor store a secret in the clear', async () => {
  const local = { 'advanced.mcpServerPort': 5000, 'ai.gemini.apiKey': 'enc_v1::MXxvbGQ=', 'editor.tabSize': 2 }
  const store = openStore(local)
  expect(await store.applySyncedSettings({ _updatedAt: 1, 'advanced.mcpServerPort': 1 })).toBe(false)
  await store.writePortableSettings({
    'advanced.mcpServerPort': 1,
    'ai.gemini.apiKey': 'theirs',
    'editor.tabSize': null,
    'editor.fontSize': 18,
  })
  const { 'editor.tabSize': _removed, ...kept } = local
  expect(stored()).toEqual({ ...kept, 'editor.fontSize': 18 })
  expect(store.announced).toEqual(['all'])

  expect(await store.applySyncedSettings({ 'ai.openai.apiKey': 'theirs', 'editor.fontSize': 18 })).toBe(true)
  expect(readFileSync(file(), 'utf8')).not.toContain('theirs')
  expect(store.getSetting('ai.openai.apiKey')).toBe('theirs')
})

test('a window takes back nothing that another one, or a sync, has changed meanwhile', async () => {
  const store = openStore({ a: 1, b: 1, c: 1, 'ai.gemini.apiKey': '' })
  const window = store.load()
  await store.save({ ...store.load(), a: 2, 'ai.gemini.apiKey': 'typed' }, ['a', 'ai.gemini.apiKey'])
  await store.writePortableSettings({ c: null })
  await store.save({ ...window, b: 2, 'ai.openai.apiKey': 'typed before the keyring was there' }, ['b'])
  expect(stored()).toEqual({
    a: 2,
    b: 2,
    'ai.gemini.apiKey': expect.stringMatching(/^enc_v1::/),
    'ai.openai.apiKey': expect.stringMatching(/^enc_v1::/),
  })
  await store.save(store.load(), [])
  expect(store.announced).toEqual(['others', 'all', 'others'])
})

test('the last of several saves wins', async () => {
  const store = openStore()
  await Promise.all([1, 2, 3].map((count) => store.save({ count })))
  expect(stored()).toEqual({ count: 3 })
  expect(readdirSync(folder)).toEqual(['settings.json'])
})
