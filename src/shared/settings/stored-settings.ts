import { resolveAppThemeSetting } from './app-themes.ts'
import type { PlatformKind } from './setting-definition.ts'
import { isValidSettingValue } from './setting-validation.ts'
import { defaultSettings, isSettingKey, type SettingKey, type SettingsMap } from './settings-registry.ts'

/** Settings as a file holds them: any key, any value. */
export type StoredSettings = Record<string, unknown>

export interface LoadedSettings {
  settings: SettingsMap
  /** Keys whose value differs from the default of the platform. */
  modifiedKeys: Set<SettingKey>
  /** The stored record is out of date and should be saved again. */
  needsPersist: boolean
}

/** The settings file stores these settings encrypted. The last one is the only key of earlier versions. */
export const SECRET_SETTING_KEYS = ['ai.gemini.apiKey', 'ai.openai.apiKey', 'ai.anthropic.apiKey', 'ai.apiKey'] as const

/** Never leave the installation with synced settings, and never change with them. */
export const LOCAL_ONLY_SETTING_KEYS = ['advanced.mcpServerEnabled', 'advanced.mcpServerPort'] as const

/** Stands for a stored secret in the settings that a window gets and sends back. */
export const STORED_SECRET_PLACEHOLDER = '__STORED__'

/** Settings of earlier versions that have a new name. */
const RENAMED_SETTINGS = [
  ['files.dailyNotesFolder', 'dailyNotes.folder'],
  ['files.dailyNoteDateFormat', 'dailyNotes.dateFormat'],
  ['files.dailyNoteOpenOnStartup', 'dailyNotes.openOnStartup'],
] as const satisfies readonly (readonly [string, SettingKey])[]

/** Default bindings of earlier versions, stored although nobody chose them. */
const FORMER_DEFAULT_BINDINGS = [
  ['shortcuts.search', 'mod+k', 'mod+o'],
  ['shortcuts.dashboard', 'mod+shift+h', 'mod+j'],
] as const satisfies readonly (readonly [SettingKey, string, string])[]

/** Earlier versions stored this default font as a value. It is now an empty text. */
const FORMER_DEFAULT_FONT = 'ui-monospace, SFMono-Regular, Menlo, Monaco, Consolas, monospace'

/** The defaults with the registered, valid entries of a record over them. */
export function settingsFromRecord(
  record: Readonly<StoredSettings> | null,
  kind: PlatformKind = 'desktop',
): LoadedSettings {
  const defaults = defaultSettings(kind)
  const settings: StoredSettings = { ...defaults }
  const modifiedKeys = new Set<SettingKey>()
  for (const [key, value] of Object.entries(record ?? {})) {
    if (!isSettingKey(key) || !isValidSettingValue(key, value)) continue
    settings[key] = value
    if (value !== defaults[key]) modifiedKeys.add(key)
  }
  const theme = resolveAppThemeSetting(record)
  settings['appearance.appTheme'] = theme.value
  if (theme.value === 'default') modifiedKeys.delete('appearance.appTheme')
  else modifiedKeys.add('appearance.appTheme')
  return { settings: settings as SettingsMap, modifiedKeys, needsPersist: theme.needsPersist }
}

/** What a window makes of the stored settings, including those that earlier versions wrote. */
export function migrateStoredSettings(
  stored: Readonly<StoredSettings> | null,
  kind: PlatformKind = 'desktop',
): LoadedSettings {
  const loaded = settingsFromRecord(stored, kind)
  const { settings, modifiedKeys } = loaded

  if (stored && !Object.hasOwn(stored, 'editor.showSelectionToolbar')) {
    settings['editor.showToolbar'] = false
    modifiedKeys.delete('editor.showToolbar')
    loaded.needsPersist = true
  }
  for (const [oldKey, key] of RENAMED_SETTINGS) {
    const value = stored?.[oldKey]
    if (!stored || Object.hasOwn(stored, key) || !isValidSettingValue(key, value)) continue
    Object.assign(settings, { [key]: value })
    modifiedKeys.add(key)
  }
  if (settings['editor.fontFamily'] === FORMER_DEFAULT_FONT) {
    settings['editor.fontFamily'] = ''
    modifiedKeys.delete('editor.fontFamily')
  }
  for (const [key, former, now] of FORMER_DEFAULT_BINDINGS) {
    if (settings[key] !== former) continue
    settings[key] = now
    modifiedKeys.delete(key)
    loaded.needsPersist = true
  }
  return loaded
}
