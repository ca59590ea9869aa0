import { applySettingsToDocument } from './appearance.ts'
import { rememberLook } from './first-look.ts'
import { settingsService, settingsStore } from './settings-store.ts'
import { followSystemDarkMode } from './use-setting.ts'

/** Follows what other devices have changed, and the desktop when it turns dark. */
export function followSettings(): () => void {
  const removers = [
    followSystemDarkMode(() => {
      applySettingsToDocument(settingsStore.getState().settings)
      rememberLook()
    }),
    settingsService.onSettingsSynced(() => void settingsService.reload()),
  ]
  return () => removers.forEach((remove) => remove?.())
}
