import type { SettingDefinition, SettingOption } from '#shared/settings/index.ts'

/** The translation function of the "settings" namespace, with the text that stands in for a missing one. */
export type SettingsText = (key: string, fallback: string) => string

export const settingTitle = (t: SettingsText, { key, title }: SettingDefinition) => t(`settingTitles.${key}`, title)

export const settingDescription = (t: SettingsText, { key, description }: SettingDefinition) =>
  t(`settingDescriptions.${key}`, description)

/** Values whose label is translated, whichever setting they belong to. */
const SETTING_OPTION_LABEL_KEYS: Readonly<Record<string, string>> = {
  light: 'light',
  dark: 'dark',
  system: 'system',
  small: 'small',
  default: 'default',
  large: 'large',
  root: 'root',
  inbox: 'inbox',
  current: 'current',
  new: 'newNote',
  append: 'append',
  off: 'off',
  suggest: 'suggest',
  automatic: 'automatic',
}

export function optionLabel(t: SettingsText, { value, label }: SettingOption): string {
  const key = Object.hasOwn(SETTING_OPTION_LABEL_KEYS, value) ? SETTING_OPTION_LABEL_KEYS[value] : undefined
  return key ? t(`options.${key}`, label) : label
}
