import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { defaultSettings, type SettingKey, type SettingsMap } from '#shared/settings/index.ts'
import { registerFeatureService } from '../registry/feature-services.ts'
import { createSettingsService, setLanguageChangeHandler, type SettingsState } from './settings-service.ts'
import type { SettingsStoragePort } from './settings-ports.ts'

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))
afterEach(() => vi.restoreAllMocks())

function start(
  stored: Record<string, unknown> | null,
  port: SettingsStoragePort = {},
  preferences: Record<string, string> = {},
) {
  const saved: Record<string, unknown>[] = []
  const analytics: boolean[] = []
  const tellUnsaved = vi.fn()
  const state: SettingsState = {
    settings: defaultSettings(),
    isLoaded: false,
    modifiedKeys: new Set(),
    replaceSettings(settings, modifiedKeys, loaded) {
      Object.assign(state, { settings, modifiedKeys }, loaded === undefined ? {} : { isLoaded: loaded })
    },
    setLoaded: (isLoaded) => void Object.assign(state, { isLoaded }),
  }
  const storage: SettingsStoragePort = {
    loadSettings: async () => (saved.length ? { ...saved.at(-1) } : stored),
    saveSettings: async (settings) => (saved.push(settings), true),
    ...port,
  }
  const service = createSettingsService(
    { getState: () => state },
    {
      getStorage: () => storage,
      preferences: {
        getPreference: async (key) => preferences[key] ?? null,
        setPreference: async (key, value) => (preferences[key] = value),
      },
      applyToDocument: () => {},
      setAnalyticsEnabled: (enabled) => analytics.push(enabled),
      tellUnsaved,
    },
  )
  return { state, service, saved, analytics, preferences, tellUnsaved }
}

const current = { 'editor.showSelectionToolbar': true, 'editor.fontSize': 20 }

test('a change before the settings are there is laid over them, never over defaults', async () => {
  let fail = true
  const { state, service, saved, tellUnsaved } = start(null, {
    loadSettings: async () => {
      if (fail) throw new Error('no answer')
      return current
    },
  })
  await service.load()
  expect(tellUnsaved).not.toHaveBeenCalled()
  service.setSetting('editor.lineHeight', 2)
  await service.load()
  expect(tellUnsaved).toHaveBeenCalledOnce()
  expect([saved, state.isLoaded, state.settings['editor.lineHeight']]).toEqual([[], true, 2])
  fail = false
  service.setSetting('appearance.compactMode', true)
  await service.load()
  const expected = { ...defaultSettings(), ...current, 'editor.lineHeight': 2, 'appearance.compactMode': true }
  expect(saved.at(-1)).toMatchObject({ ...expected, 'advanced.legacyApiKeyMigrated': true })
})

test('a change during a reload is not undone by it', async () => {
  const { state, service } = start(current)
  await service.load()
  const reload = service.load()
  service.setSetting('editor.fontSize', 15)
  await reload
  expect(state.settings['editor.fontSize']).toBe(15)
})

test('changes that could not be saved go along with the next one, and the user is told once', async () => {
  const sent: unknown[] = []
  const { service, tellUnsaved } = start(
    { ...current, 'advanced.legacyApiKeyMigrated': true },
    {
      saveSettings: async (_settings, changed) => {
        sent.push(changed)
        if (sent.length === 1) throw new Error('The connection was lost')
        return false
      },
    },
  )
  await service.load()
  for (const size of [15, 17, 18]) {
    service.setSetting('editor.fontSize', size)
    await new Promise((resolve) => setTimeout(resolve))
  }
  service.setSetting('editor.lineHeight', 2)
  expect(sent.at(-1)).toEqual(expect.arrayContaining(['editor.fontSize', 'editor.lineHeight']))
  expect(tellUnsaved).toHaveBeenCalledOnce()
})

test('what others write while a load is under way is read, too', async () => {
  let size = 15
  const { state, service } = start(null, { loadSettings: async () => ({ ...current, 'editor.fontSize': size }) })
  const loads = [service.load()]
  size = 16
  loads.push(service.reload(), service.reload())
  await Promise.all(loads)
  expect(state.settings['editor.fontSize']).toBe(16)
})

test('a save names what was changed since the last one, and a reset everything', async () => {
  const changes: unknown[] = []
  const stored = { ...defaultSettings(), 'advanced.legacyApiKeyMigrated': true }
  const { service } = start(stored, { saveSettings: async (_all, changed) => (changes.push(changed), true) })
  await service.load()
  service.setSetting('editor.fontSize', 15)
  service.setSetting('editor.tabSize', 2)
  service.resetAll()
  expect(changes).toEqual([['editor.fontSize'], ['editor.tabSize'], Object.keys(stored)])
})

test.each([
  [true, '', 'AIza'],
  [false, 'AIza', 'AIza'],
])('the key of early versions leaves its old place only when it is sealed (%s)', async (sealed, left, key) => {
  const preferences = { apiKey: 'AIza' }
  const { state, service, saved } = start(
    current,
    {
      loadSettings: async () =>
        saved.length && sealed ? { ...saved.at(-1), 'ai.gemini.apiKey': '__STORED__' } : current,
    },
    preferences,
  )
  await service.load()
  expect([preferences.apiKey, state.settings['ai.gemini.apiKey']]).toEqual([left, key])
})

test('usage events follow their setting also after a reset, an import and a reload', async () => {
  const { service, analytics } = start({ ...current, 'privacy.analyticsEnabled': true })
  await service.load()
  expect(analytics).toEqual([])
  service.importSettings('{"privacy.analyticsEnabled":false}')
  service.importSettings('{"privacy.analyticsEnabled":false}')
  service.importSettings('{"privacy.analyticsEnabled":true}')
  service.resetAll()
  expect(analytics).toEqual([false, true, false])
})

test.each(['null', '[]', '3', 'broken'])('importing %s changes nothing', async (text) => {
  const { service, saved } = start(current)
  await service.load()
  expect([service.importSettings(text), saved]).toEqual([false, []])
})

test('a key is never exported, and changes are checked', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { state, service, saved } = start(current)
  await service.load()
  service.setSetting('editor.fontSize', 'big' as never)
  service.setSetting('no.such' as SettingKey, true as never)
  expect([saved, warn.mock.calls.length]).toEqual([[], 2])
  service.setSetting('ai.openai.apiKey', 'sk-secret')
  const exported = JSON.parse(service.exportSettings()) as SettingsMap
  expect([exported['ai.openai.apiKey'], exported['ai.gemini.apiKey'], state.settings['ai.openai.apiKey']]).toEqual([
    '__STORED__',
    '',
    'sk-secret',
  ])
  // Files of other computers have no keys, and take none away.
  for (const key of ['"__STORED__"', '""'])
    service.importSettings(`{"ai.openai.apiKey":${key},"ai.gemini.apiKey":${key}}`)
  expect([state.settings['ai.openai.apiKey'], state.settings['ai.gemini.apiKey']]).toEqual(['sk-secret', ''])
})

test('a new language is shown at once', async () => {
  const { service } = start(current)
  const chosen: string[] = []
  setLanguageChangeHandler((choice) => chosen.push(choice))
  await service.load()
  service.setSetting('appearance.language', 'ar')
  service.importSettings('{"appearance.language":"fr"}')
  service.resetAll()
  expect(chosen).toEqual(['ar', 'fr', 'auto'])
})

test('tasks of excluded folders are put away once the folders are stored', async () => {
  const log: string[] = []
  const { service } = start(current, {
    async saveSettings() {
      await new Promise((resolve) => setTimeout(resolve, 5))
      log.push('stored')
      return true
    },
    purgeTasksForExcludedFolders: async () => (log.push('purged'), { purgedNotePaths: [], orphanedCount: 0 }),
  })
  await service.load()
  log.length = 0
  service.setSetting('files.taskExcludedFolders', 'Work')
  await vi.waitFor(() => expect(log).toEqual(['stored', 'purged']))
})

test('after a reset of the AI data all notes are embedded again, which a new watch of the vault begins', async () => {
  const log: string[] = []
  const { service } = start(current, { resetAIData: async () => (log.push('emptied'), true) })
  registerFeatureService('vault-watch', { beginAnew: () => log.push('watched') })
  await service.resetAI()
  expect(log).toEqual(['emptied', 'watched'])
})

test('a reset of the AI fails if the keys stay in the settings file', async () => {
  const { service } = start(current, { saveSettings: async () => false, resetAIData: async () => true })
  await expect(service.resetAI()).rejects.toThrow('could not be saved')
})
