import { create } from 'zustand'
import { shell } from '#core/runtime/index.ts'
import {
  defaultSettings,
  migrateStoredSettings,
  validateSettingChange,
  type AppThemeId,
  type SettingKey,
  type SettingsMap,
} from '#shared/settings/index.ts'
import { applyAppThemeColors, applySettingsToDocument } from './appearance.ts'
import { rememberLook } from './first-look.ts'

interface SettingsState {
  settings: SettingsMap
  modifiedKeys: ReadonlySet<SettingKey>
  /** Until the file was read, nothing may be written over it. */
  loaded: boolean
}

export const useSettings = create<SettingsState>(() => ({ settings: defaultSettings(), modifiedKeys: new Set(), loaded: false }))

function apply(settings: SettingsMap) {
  applySettingsToDocument(settings)
  rememberLook()
}

export async function loadSettings() {
  try {
    const { settings, modifiedKeys } = migrateStoredSettings(await shell.loadSettings())
    useSettings.setState({ settings, modifiedKeys, loaded: true })
    apply(settings)
  } catch (error) {
    console.error('[Settings] load failed:', error)
  }
}

export async function setSetting<Key extends SettingKey>(key: Key, value: SettingsMap[Key]): Promise<boolean> {
  const before = useSettings.getState()
  const change = validateSettingChange(before.settings, before.modifiedKeys, key, value)
  if (!change.ok) return false
  const next =
    key === 'appearance.appTheme' ? applyAppThemeColors(change.settings, change.modifiedKeys, value as AppThemeId) : change
  useSettings.setState({ settings: next.settings, modifiedKeys: next.modifiedKeys })
  apply(next.settings)
  if (!before.loaded) return false
  try {
    return await shell.saveSettings(next.settings)
  } catch (error) {
    console.error('[Settings] save failed:', error)
    return false
  }
}

/** Follows the other windows and devices, and the desktop when it turns dark. */
export function followSettings(): () => void {
  const dark = window.matchMedia('(prefers-color-scheme: dark)')
  const reapply = () => apply(useSettings.getState().settings)
  dark.addEventListener('change', reapply)
  const remove = shell.onSettingsSynced(() => void loadSettings())
  return () => {
    dark.removeEventListener('change', reapply)
    remove()
  }
}
