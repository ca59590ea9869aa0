import type { PlatformKind } from './setting-definition.ts'
import {
  defaultSettings,
  isSettingKey,
  SETTINGS_BY_KEY,
  type SettingKey,
  type SettingsMap,
} from './settings-registry.ts'

export type SettingChange =
  | { ok: true; settings: SettingsMap; modifiedKeys: ReadonlySet<SettingKey>; error?: undefined }
  | {
      ok: false
      settings: SettingsMap
      modifiedKeys: ReadonlySet<SettingKey>
      error: 'unknown_key' | 'invalid_value'
    }

const AI_SETTING_KEYS = [
  'ai.provider',
  'ai.model',
  'ai.customModel',
  'ai.gemini.apiKey',
  'ai.openai.apiKey',
  'ai.anthropic.apiKey',
  'ai.ollama.url',
  'ai.ollama.model',
  'ai.maxContextNotes',
  'ai.semanticSearch',
] as const satisfies readonly SettingKey[]

/** Whether a value may be stored under a key. */
export function isValidSettingValue(key: string, value: unknown): boolean {
  const definition = SETTINGS_BY_KEY.get(key)
  if (!definition) return false
  switch (definition.type) {
    case 'boolean':
      return typeof value === 'boolean'
    case 'number':
      // NaN fails both comparisons; it would turn into null in the settings file.
      return (
        typeof value === 'number' && value >= (definition.min ?? -Infinity) && value <= (definition.max ?? Infinity)
      )
    case 'string':
    case 'font':
    case 'color':
    case 'keybinding':
      return typeof value === 'string'
    case 'select':
      return definition.options?.some((option) => option.value === value) ?? false
  }
}

/** The settings after one change, and which of them differ from their defaults. The inputs stay as they are. */
export function validateSettingChange(
  settings: SettingsMap,
  modifiedKeys: ReadonlySet<SettingKey>,
  key: string,
  value: unknown,
): SettingChange {
  if (!isSettingKey(key)) return { ok: false, settings, modifiedKeys, error: 'unknown_key' }
  if (!isValidSettingValue(key, value)) return { ok: false, settings, modifiedKeys, error: 'invalid_value' }
  const modified = new Set(modifiedKeys)
  if (value === SETTINGS_BY_KEY.get(key)!.default) modified.delete(key)
  else modified.add(key)
  return { ok: true, settings: { ...settings, [key]: value }, modifiedKeys: modified }
}

/** The AI settings back at the defaults of the running platform; the inputs stay as they are. */
export function resetAiSettings(
  settings: SettingsMap,
  modifiedKeys: ReadonlySet<SettingKey>,
  kind: PlatformKind = 'desktop',
): { settings: SettingsMap; modifiedKeys: ReadonlySet<SettingKey> } {
  const defaults = defaultSettings(kind)
  const modified = new Set(modifiedKeys)
  for (const key of AI_SETTING_KEYS) modified.delete(key)
  const reset = Object.fromEntries(AI_SETTING_KEYS.map((key) => [key, defaults[key]])) as Partial<SettingsMap>
  return { settings: { ...settings, ...reset }, modifiedKeys: modified }
}
