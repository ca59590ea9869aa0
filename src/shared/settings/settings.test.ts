import { expect, test } from 'vitest'
import {
  defaultSettings,
  effectiveColorMode,
  isValidSettingValue,
  migrateStoredSettings,
  PORTABLE_SETTINGS_KEYS,
  resetAiSettings,
  SETTINGS,
  settingScopes,
  settingsByCategory,
  settingsFromRecord,
  validateSettingChange,
  type SettingKey,
  type StoredSettings,
} from './index.ts'

test('the registry holds every setting once, with a default that is valid', () => {
  const keys = SETTINGS.map(({ key }) => key)
  expect(keys.filter((key, at) => keys.indexOf(key) !== at)).toEqual([])
  expect(keys.filter((key) => key.endsWith('apiKey') && settingScopes[key] !== 'secret')).toEqual([])
  expect(PORTABLE_SETTINGS_KEYS.slice(0, 2)).toEqual(['appearance.accentColor', 'appearance.appTheme'])
  for (const kind of ['desktop', 'mobile'] as const) {
    expect(Object.entries(defaultSettings(kind)).filter(([key, value]) => !isValidSettingValue(key, value))).toEqual([])
  }
})

test('hidden settings have no row, and every category has its place', () => {
  const groups = settingsByCategory()
  expect([...groups].filter(([, rows]) => rows.length === 0).map(([id]) => id)).toEqual(['account', 'sync', 'docs'])
  expect(groups.get('appearance')!.map(({ key }) => key)).not.toContain('dashboard.widgets')
})

test.each([
  ['editor.fontSize', 9, false],
  ['editor.fontSize', 10, true],
  ['editor.fontSize', 16.5, true],
  ['editor.fontSize', 33, false],
  ['editor.fontSize', '16', false],
  ['editor.fontSize', Number.NaN, false],
  ['planner.workEnd', 1440, true],
  ['appearance.theme', 'Dark', false],
  ['appearance.appTheme', 'nord', true],
  ['appearance.appTheme', 'neon', false],
  ['editor.vimMode', 1, false],
  ['shortcuts.save', '', true],
  ['privacy.telemetryEnabled', true, false],
])('%s may be %s: %s', (key, value, valid) => {
  expect(isValidSettingValue(key, value)).toBe(valid)
})

test('a change is refused or gives new settings, and the old ones stay', () => {
  const settings = defaultSettings()
  const none = new Set<SettingKey>()
  const larger = validateSettingChange(settings, none, 'editor.fontSize', 18)
  expect(larger).toEqual({
    ok: true,
    settings: { ...settings, 'editor.fontSize': 18 },
    modifiedKeys: new Set(['editor.fontSize']),
  })
  expect(validateSettingChange(larger.settings, larger.modifiedKeys, 'editor.fontSize', 16)).toEqual({
    ok: true,
    settings,
    modifiedKeys: none,
  })
  expect(validateSettingChange(settings, none, 'editor.fontSize', 99).error).toBe('invalid_value')
  expect(validateSettingChange(settings, none, 'toString', 1).error).toBe('unknown_key')
  expect(settings).toEqual(defaultSettings())
})

test('on a phone the AI settings go back to the defaults of the phone', () => {
  const settings = { ...defaultSettings('mobile'), 'ai.maxContextNotes': 7, 'ai.useManagedAI': true }
  expect(resetAiSettings(settings, new Set(['ai.maxContextNotes', 'ai.useManagedAI']), 'mobile')).toEqual({
    settings: { ...defaultSettings('mobile'), 'ai.useManagedAI': true },
    modifiedKeys: new Set(['ai.useManagedAI']),
  })
})

const current = { 'editor.showSelectionToolbar': true }
test.each<[string, StoredSettings | null, StoredSettings, boolean]>([
  ['nothing stored', null, {}, false],
  ['values no longer valid', { ...current, 'editor.fontSize': 99, 'editor.gone': 1 }, {}, false],
  ['one toolbar for everything', { 'editor.showToolbar': true }, {}, true],
  [
    'a dashboard style',
    { ...current, 'appearance.dashboardStyle': 'terminal' },
    { 'appearance.appTheme': 'terminal' },
    true,
  ],
  [
    'a dashboard style beside a theme',
    { ...current, 'appearance.dashboardStyle': 'terminal', 'appearance.appTheme': 'nord' },
    { 'appearance.appTheme': 'nord' },
    true,
  ],
  ['an unknown theme', { ...current, 'appearance.appTheme': 'neon' }, {}, true],
  ['old names', { ...current, 'files.dailyNotesFolder': 'Journal' }, { 'dailyNotes.folder': 'Journal' }, false],
  [
    'old names beside new ones',
    { ...current, 'files.dailyNotesFolder': 'Journal', 'dailyNotes.folder': 'Days' },
    { 'dailyNotes.folder': 'Days' },
    false,
  ],
  [
    'former default bindings',
    { ...current, 'shortcuts.search': 'mod+k', 'shortcuts.dashboard': 'mod+shift+h' },
    {},
    true,
  ],
  [
    'the former default font',
    { ...current, 'editor.fontFamily': 'ui-monospace, SFMono-Regular, Menlo, Monaco, Consolas, monospace' },
    {},
    false,
  ],
])('a file with %s loads', (_name, stored, changed, needsPersist) => {
  expect(migrateStoredSettings(stored)).toEqual({
    settings: { ...defaultSettings(), ...changed },
    modifiedKeys: new Set(Object.keys(changed)),
    needsPersist,
  })
})

test('an import keeps a toolbar that a stored file of the same age would lose', () => {
  expect(settingsFromRecord({ 'editor.showToolbar': true }).settings['editor.showToolbar']).toBe(true)
})

test.each([
  ['nord', 'light', false, 'dark'],
  ['default', 'light', true, 'light'],
  ['default', 'system', true, 'dark'],
  ['unknown', 'system', false, 'light'],
])('theme %s, mode %s, system dark %s: %s', (theme, mode, systemDark, effective) => {
  expect(effectiveColorMode(theme, mode, systemDark)).toBe(effective)
})
