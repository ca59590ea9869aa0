export { applyAppThemeColors, applySettingsToDocument } from './appearance.ts'
export { changeUiLanguage } from './change-ui-language.ts'
export { followSettings } from './follow-settings.ts'
export { migrateSettings, parseImportedSettings } from './migrate-settings.ts'
export {
  getSettingsMaintenancePort,
  getSettingsNativeOptionsPort,
  getSettingsStoragePort,
  settingsMaintenanceOperations,
  settingsNativeOptionOperations,
  settingsStorageOperations,
} from './settings-ports.ts'
export { setLanguageChangeHandler, type SettingsService } from './settings-service.ts'
export { settingsService, settingsStore, type SettingsStore } from './settings-store.ts'
export { bindingOf, keysOfCommand, useKeysOf } from './shortcut-keys.ts'
export { followSystemDarkMode, useAppTheme, useSetting, useSystemDarkMode, useThemeInfo } from './use-setting.ts'
