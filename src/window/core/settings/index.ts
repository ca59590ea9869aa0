export { applySettingsToDocument, copyInBlack } from './appearance.ts'
export { changeUiLanguage } from './change-ui-language.ts'
export { rememberLook } from './first-look.ts'
export { followSettings } from './follow-settings.ts'

export { setLanguageChangeHandler } from './settings-service.ts'
export { settingsService, settingsStore } from './settings-store.ts'
export { bindingOf, keysOfCommand, useKeysOf } from './shortcut-keys.ts'
export { followSystemDarkMode, useAppTheme, useSetting, useThemeInfo } from './use-setting.ts'
