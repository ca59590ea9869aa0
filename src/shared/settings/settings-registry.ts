import { AI_SETTINGS } from './definitions/ai-settings.ts'
import { APPEARANCE_SETTINGS } from './definitions/appearance-settings.ts'
import { EDITOR_SETTINGS } from './definitions/editor-settings.ts'
import { NOTE_SETTINGS } from './definitions/notes-settings.ts'
import { SYSTEM_SETTINGS } from './definitions/system-settings.ts'
import {
  SETTINGS_CATEGORIES,
  type PlatformKind,
  type SettingCategoryId,
  type SettingDefinition,
} from './setting-definition.ts'
import { SHORTCUT_GROUPS, SHORTCUTS, type ShortcutDefinition, type ShortcutId } from './shortcut-registry.ts'

const WRITTEN_SETTINGS = [
  ...EDITOR_SETTINGS,
  ...APPEARANCE_SETTINGS,
  ...NOTE_SETTINGS,
  ...AI_SETTINGS,
  ...SYSTEM_SETTINGS,
] as const

type WrittenSetting = (typeof WRITTEN_SETTINGS)[number]

type ValueOf<Definition> = Definition extends { type: 'boolean' }
  ? boolean
  : Definition extends { type: 'number' }
    ? number
    : Definition extends { type: 'select'; options: readonly { value: infer Value }[] }
      ? Value
      : string

/** Contains one value for every registered setting. */
export type SettingsMap = { [Definition in WrittenSetting as Definition['key']]: ValueOf<Definition> } & {
  [Id in ShortcutId]: string
}

export type SettingKey = keyof SettingsMap

/** A definition of the registry: its key is known to the type checker. */
export type RegisteredSetting = SettingDefinition & { key: SettingKey }

const keybinding = (shortcut: ShortcutDefinition & { id: ShortcutId }): RegisteredSetting => ({
  key: shortcut.id,
  type: 'keybinding',
  default: shortcut.defaultBinding,
  title: shortcut.title,
  description: shortcut.description,
  category: 'shortcuts',
  subcategory: SHORTCUT_GROUPS.find((group) => group.id === shortcut.group)?.label ?? 'General',
})

/** All settings, in the order in which the settings screens list them. */
export const SETTINGS: readonly RegisteredSetting[] = [...WRITTEN_SETTINGS, ...SHORTCUTS.map(keybinding)]

export const SETTINGS_BY_KEY: ReadonlyMap<string, RegisteredSetting> = new Map(
  SETTINGS.map((definition) => [definition.key, definition]),
)

export const isSettingKey = (key: string): key is SettingKey => SETTINGS_BY_KEY.has(key)

export function defaultSettings(kind: PlatformKind = 'desktop'): SettingsMap {
  const entries = SETTINGS.map((definition) => [
    definition.key,
    kind === 'mobile' ? (definition.mobileDefault ?? definition.default) : definition.default,
  ])
  return Object.fromEntries(entries) as SettingsMap
}

/** The visible settings of each category, categories in display order. */
export function settingsByCategory(): Map<SettingCategoryId, RegisteredSetting[]> {
  const groups = new Map<SettingCategoryId, RegisteredSetting[]>(SETTINGS_CATEGORIES.map(({ id }) => [id, []]))
  for (const definition of SETTINGS) if (!definition.hidden) groups.get(definition.category)?.push(definition)
  return groups
}

/** Whether a setting or category is shown on a platform. */
export const isOnPlatform = (item: { platforms?: readonly PlatformKind[] }, kind: PlatformKind): boolean =>
  item.platforms?.includes(kind) ?? true
