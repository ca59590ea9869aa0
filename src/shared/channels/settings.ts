import { event, request } from './define.ts'

/** The settings file. */
export const settingsChannels = {
  /** Returns a placeholder for stored secrets, and null if nothing is stored. */
  loadSettings: request<() => Record<string, unknown> | null>()('load-settings'),
  saveSettings: request<(settings: Record<string, unknown>) => boolean>()('save-settings'),
  getSettingsPath: request<() => string>()('get-settings-path'),
  onSettingsSynced: event()('settings-synced'),
}
