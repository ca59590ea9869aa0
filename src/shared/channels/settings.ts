import { event, request } from './define.ts'

/** The settings file. */
export const settingsChannels = {
  saveSettings: request<(settings: Record<string, unknown>) => boolean>()('save-settings'),
  getSettingsPath: request<() => string>()('get-settings-path'),
  onSettingsSynced: event()('settings-synced'),
}
