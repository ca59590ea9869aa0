export { DEFAULT_MODELS, OLLAMA_DEFAULT_URL, PROVIDER_MODELS, SPEECH_MODEL, type AIProvider } from './ai-models.ts'
export {
  APP_THEMES,
  effectiveColorMode,
  getAppTheme,
  isKnownAppTheme,
  type AppThemeDefinition,
  type AppThemeId,
  type ColorMode,
} from './app-themes.ts'
export {
  EDITOR_COLOR_PRESETS,
  EDITOR_STYLE_ELEMENTS,
  editorPresetForAppTheme,
  type EditorStyleElement,
} from './editor-color-presets.ts'
export {
  SETTINGS_CATEGORIES,
  type PlatformKind,
  type SettingCategory,
  type SettingCategoryId,
  type SettingDefinition,
  type SettingOption,
} from './setting-definition.ts'
export { PORTABLE_SETTINGS_KEYS, settingScopes } from './setting-scopes.ts'
export { isValidSettingValue, resetAiSettings, validateSettingChange } from './setting-validation.ts'
export {
  defaultSettings,
  isOnPlatform,
  SETTINGS,
  SETTINGS_BY_KEY,
  settingsByCategory,
  type RegisteredSetting,
  type SettingKey,
  type SettingsMap,
} from './settings-registry.ts'
export {
  currentBindings,
  findDuplicateBindings,
  formatShortcut,
  matchesShortcut,
  shortcutFromKeyEvent,
  toEditorKeyBinding,
} from './shortcut-bindings.ts'
export { EDITOR_KEYS, isTakenInNotes } from './editor-keys.ts'
export { SHORTCUTS, type ShortcutDefinition, type ShortcutId } from './shortcut-registry.ts'
export {
  LOCAL_ONLY_SETTING_KEYS,
  migrateStoredSettings,
  SECRET_SETTING_KEYS,
  settingsFromRecord,
  STORED_SECRET_PLACEHOLDER,
  type LoadedSettings,
  type StoredSettings,
} from './stored-settings.ts'
