export { createSettingsStore, type GetSetting, type SettingsStore, type SettingsStoreOptions } from './settings-store.ts'
