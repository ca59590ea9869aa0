import { create } from 'zustand'
import { defaultSettings, SETTINGS_BY_KEY, type SettingKey, type SettingsMap } from '#shared/settings/index.ts'
import { platformKind } from './migrate-settings.ts'
import { createSettingsService, type SettingsService, type SettingsState } from './settings-service.ts'

export interface SettingsStore
  extends SettingsState, Pick<SettingsService, 'setSetting' | 'resetSetting' | 'exportSettings' | 'importSettings'> {
  /** Sets a value without checking or saving it. */
  setSettingValue<Key extends SettingKey>(
    key: Key,
    value: SettingsMap[Key],
    modifiedKeys?: ReadonlySet<SettingKey>,
  ): void
  reset(): void
  getSetting<Key extends SettingKey>(key: Key): SettingsMap[Key]
  loadSettings: SettingsService['load']
  resetAllSettings: SettingsService['resetAll']
  resetAISettings: SettingsService['resetAI']
}

const createState = () => ({
  settings: defaultSettings(platformKind()),
  isLoaded: false,
  modifiedKeys: new Set<SettingKey>() as ReadonlySet<SettingKey>,
})

/** This window's copy of the user's settings. */
export const settingsStore = create<SettingsStore>((set, get) => ({
  ...createState(),
  replaceSettings: (settings, modifiedKeys, loaded) =>
    set({ settings, modifiedKeys, ...(loaded !== undefined && { isLoaded: loaded }) }),
  setLoaded: (isLoaded) => set({ isLoaded }),
  setSettingValue: (key, value, modifiedKeys) =>
    set(({ settings }) => ({ settings: { ...settings, [key]: value }, ...(modifiedKeys && { modifiedKeys }) })),
  reset: () => set(createState()),
  getSetting: <Key extends SettingKey>(key: Key) =>
    get().settings[key] ?? (SETTINGS_BY_KEY.get(key)?.default as SettingsMap[Key]),

  loadSettings: () => settingsService.load(),
  setSetting: (key, value) => settingsService.setSetting(key, value),
  resetSetting: (key) => settingsService.resetSetting(key),
  resetAllSettings: () => settingsService.resetAll(),
  resetAISettings: () => settingsService.resetAI(),
  exportSettings: () => settingsService.exportSettings(),
  importSettings: (text) => settingsService.importSettings(text),
}))

export const settingsService = createSettingsService(settingsStore)
