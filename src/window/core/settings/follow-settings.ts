import { settingsService } from './settings-store.ts'
import { followSystemDarkMode } from './use-setting.ts'

/** Follows what other windows and devices have changed, and the desktop when it turns dark. */
export function followSettings(): () => void {
  const removers = [
    // A small window may not have read them yet.
    followSystemDarkMode(() => void settingsService.load()),
    settingsService.onSettingsSynced(() => void settingsService.reload()),
  ]
  return () => removers.forEach((remove) => remove?.())
}
