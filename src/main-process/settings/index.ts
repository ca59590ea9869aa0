export { createSettingsStore, type GetSetting, type SettingsStore } from './settings-store.ts'

export { createMainTranslator, type MainTranslator } from './main-translator.ts'
export { createSettingsSubject } from './subject.ts'
export { createSecretSealer, type SecretSealer } from './secret-sealer.ts'
export {
  parseSyncedSettings,
  sameSettings,
  serializeSyncedSettings,
  SYNCED_SETTINGS_KEY,
  type SettingsSealing,
} from './synced-settings.ts'
