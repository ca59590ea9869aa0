import {
  defaultSettings,
  resetAiSettings,
  SETTINGS_BY_KEY,
  STORED_SECRET_PLACEHOLDER,
  validateSettingChange,
  type AppThemeId,
  type SettingKey,
  type SettingsMap,
  type StoredSettings,
} from '#shared/settings/index.ts'
import { setAnalyticsEnabled } from '../telemetry/analytics-service.ts'
import { bindPort } from '../platform/bind-port.ts'
import { loadPreference, persistPreference } from '../runtime/preferences.ts'
import { featureService } from '../registry/feature-services.ts'
import { uiController } from '../workspace/ui-controller.ts'
import { applyAppThemeColors, applySettingsToDocument } from './appearance.ts'
import { rememberLook } from './first-look.ts'
import {
  exportedText,
  LEGACY_API_KEY_PREFERENCE,
  migrateSettings,
  parseImportedSettings,
  platformKind,
  type LegacyPreferences,
} from './migrate-settings.ts'
import {
  getSettingsMaintenancePort,
  getSettingsNativeOptionsPort,
  getSettingsStoragePort,
  settingsMaintenanceOperations,
  settingsNativeOptionOperations,
  settingsStorageOperations,
  type SettingsStoragePort,
} from './settings-ports.ts'
import { trackSettingChange } from './track-setting-change.ts'

export interface SettingsState {
  settings: SettingsMap
  /** The first load has ended, with or without success. */
  isLoaded: boolean
  /** Keys whose value differs from the default. */
  modifiedKeys: ReadonlySet<SettingKey>
  replaceSettings(settings: SettingsMap, modifiedKeys: ReadonlySet<SettingKey>, loaded?: boolean): void
  setLoaded(loaded: boolean): void
}

export interface SettingsServiceOptions {
  getStorage?(): SettingsStoragePort
  preferences?: LegacyPreferences
  applyToDocument?(settings: SettingsMap): void
  setAnalyticsEnabled?(enabled: boolean): void
  tellUnsaved?(): void
}

const ANALYTICS = 'privacy.analyticsEnabled'
const LANGUAGE = 'appearance.language'
/** Settings that name folders whose notes have no tasks. */
const WITHOUT_TASKS = ['files.taskExcludedFolders', 'files.templatesFolder'] as const
/** The main process takes them from the settings file when a window begins to watch the vault. */
const WATCHED_BY = ['files.excludedFolders', 'advanced.fileWatcherDelay'] as const

const beginWatchAnew = (saved: Promise<unknown>) => void saved.then(() => featureService('vault-watch')?.beginAnew())

function showSettings(settings: SettingsMap) {
  applySettingsToDocument(settings)
  rememberLook()
}

let changeLanguage: ((choice: string) => unknown) | undefined

/** A change of the language setting calls this one function. */
export function setLanguageChangeHandler(handler: (choice: string) => unknown): void {
  changeLanguage = handler
}

export function createSettingsService(store: { getState(): SettingsState }, options: SettingsServiceOptions = {}) {
  const { getStorage = getSettingsStoragePort, applyToDocument = showSettings } = options
  const preferences = options.preferences ?? { getPreference: loadPreference, setPreference: persistPreference }
  const followAnalytics = options.setAnalyticsEnabled ?? setAnalyticsEnabled
  const tellUnsaved =
    options.tellUnsaved ??
    (() => uiController.showToast('Your settings can’t be saved. At the next start, they will be as before.', 'error'))

  /** Whether the stored settings are loaded. Before that, a save would replace them with the defaults. */
  let hasStoredSettings = false
  /** Changes that wait for them. */
  const waiting = new Map<SettingKey, unknown>()
  let changeCount = 0
  let loading: Promise<void> | null = null
  /** The settings as they were last read or saved here; what differs from them was changed in this window. */
  let known: Readonly<StoredSettings> = {}

  async function save(settings: SettingsMap): Promise<boolean> {
    const before = known
    const changed = Object.entries(settings).flatMap(([key, value]) => (value === before[key] ? [] : [key]))
    known = settings
    let isSaved = false
    try {
      isSaved = await settingsStorageOperations.save(getStorage(), settings, changed)
    } finally {
      // The next save sends these changes again.
      if (!isSaved) known = before
    }
    return isSaved
  }
  let isTold = false
  function tellOnce(isSaved: boolean): void {
    if (!isSaved && !isTold) tellUnsaved()
    isTold = !isSaved
  }
  async function persistSettings(settings: SettingsMap): Promise<void> {
    const isSaved = await save(settings).catch((error) => {
      console.error('[Settings] Failed to save settings:', error)
      return false
    })
    tellOnce(isSaved)
  }

  /** Whether a key has reached the settings file; where nothing can seal it, the main process does not store it. */
  async function isSecretStored(key: SettingKey): Promise<boolean> {
    return (await settingsStorageOperations.load(getStorage()))?.[key] === STORED_SECRET_PLACEHOLDER
  }

  async function saveWithLegacyKey(settings: SettingsMap): Promise<void> {
    const isSafe = (await save(settings)) && (await isSecretStored('ai.gemini.apiKey'))
    if (isSafe) await preferences.setPreference(LEGACY_API_KEY_PREFERENCE, '')
  }

  /** Called after a reset, an import, or a change in another window. */
  function followReplaced(before: SettingsMap, settings: SettingsMap, saved: Promise<unknown>): void {
    if (settings[ANALYTICS] !== before[ANALYTICS]) followAnalytics(settings[ANALYTICS])
    if (settings[LANGUAGE] !== before[LANGUAGE]) void changeLanguage?.(settings[LANGUAGE])
    if (WITHOUT_TASKS.some((key) => settings[key] !== before[key])) void purgeExcludedTasks(saved)
    if (WATCHED_BY.some((key) => settings[key] !== before[key])) beginWatchAnew(saved)
  }

  async function loadOnce(): Promise<void> {
    const { replaceSettings, setLoaded, settings: before } = store.getState()
    try {
      let seen: number
      let stored
      let result
      // What was changed meanwhile is in the file only now.
      do {
        seen = changeCount
        stored = await settingsStorageOperations.load(getStorage())
        result = await migrateSettings(stored, preferences)
      } while (seen !== changeCount)

      let { settings, modifiedKeys }: Pick<SettingsState, 'settings' | 'modifiedKeys'> = result
      for (const [key, value] of waiting)
        ({ settings, modifiedKeys } = validateSettingChange(settings, modifiedKeys, key, value))
      const needsPersist = result.needsPersist || waiting.size > 0
      const isReload = hasStoredSettings
      hasStoredSettings = true
      known = stored ?? {}
      waiting.clear()
      replaceSettings(settings, modifiedKeys, true)
      if (result.movedApiKey) await saveWithLegacyKey(settings)
      else if (needsPersist) void persistSettings(settings)
      applyToDocument(settings)
      if (isReload) followReplaced(before, settings, Promise.resolve())
    } catch (error) {
      console.error('[Settings] Failed to load settings:', error)
      setLoaded(true)
      // Changes are saved only once the stored settings can be read.
      if (waiting.size > 0) tellOnce(false)
    }
  }

  /** The whole map takes the place of the old one. */
  function replaceAll(settings: SettingsMap, modifiedKeys: ReadonlySet<SettingKey>): void {
    const before = store.getState().settings
    changeCount++
    hasStoredSettings = true
    known = {}
    waiting.clear()
    store.getState().replaceSettings(settings, modifiedKeys)
    const saved = persistSettings(settings)
    applyToDocument(settings)
    followReplaced(before, settings, saved)
  }

  async function purgeExcludedTasks(saved: Promise<unknown>): Promise<void> {
    // The reader of tasks takes the folders from the settings file.
    await saved
    try {
      const purged = await settingsStorageOperations.purgeTasksForExcludedFolders(getStorage())
      if (purged && purged.orphanedCount > 0) await featureService('task-lists')?.loadAll()
      // Notes of folders that are no longer excluded are read again.
      featureService('vault-watch')?.beginAnew()
    } catch (error) {
      console.error('[Settings] purgeTasksForExcludedFolders failed:', error)
    }
  }

  function applySettingSideEffects(key: SettingKey, value: unknown, saved: Promise<unknown>): void {
    if (key === LANGUAGE) void changeLanguage?.(String(value))
    if (WITHOUT_TASKS.some((other) => other === key)) void purgeExcludedTasks(saved)
    if (WATCHED_BY.some((other) => other === key)) beginWatchAnew(saved)
  }

  const service = {
    load(): Promise<void> {
      loading ??= loadOnce().finally(() => (loading = null))
      return loading
    },

    /** For when others have written the settings: a load that is under way may have read them before. */
    async reload(): Promise<void> {
      await loading
      await service.load()
    },

    get<Key extends SettingKey>(key: Key): SettingsMap[Key] {
      return store.getState().settings[key] ?? (SETTINGS_BY_KEY.get(key)?.default as SettingsMap[Key])
    },

    setSetting<Key extends SettingKey>(key: Key, value: SettingsMap[Key]): void {
      const { settings: previous, modifiedKeys, replaceSettings } = store.getState()
      const change = validateSettingChange(previous, modifiedKeys, key, value)
      if (!change.ok) {
        if (change.error === 'unknown_key') console.warn(`[Settings] Unknown setting key: ${key}`)
        else console.warn(`[Settings] Invalid value for ${key}:`, value)
        return
      }
      const next =
        key === 'appearance.appTheme'
          ? applyAppThemeColors(change.settings, change.modifiedKeys, value as AppThemeId)
          : change
      replaceSettings(next.settings, next.modifiedKeys)
      changeCount++
      if (!hasStoredSettings) waiting.set(key, value)
      const saved = hasStoredSettings ? persistSettings(next.settings) : service.load()
      applyToDocument(next.settings)
      trackSettingChange(key, value, previous)
      applySettingSideEffects(key, value, saved)
    },

    resetSetting(key: SettingKey): void {
      const definition = SETTINGS_BY_KEY.get(key)
      if (definition) service.setSetting(key, definition.default as SettingsMap[SettingKey])
    },
    resetAll: (): void => replaceAll(defaultSettings(platformKind()), new Set()),

    /** Fails when the settings or the data could not be reset. */
    async resetAI(): Promise<void> {
      if (!hasStoredSettings) await service.load()
      if (!hasStoredSettings) throw new Error('The stored settings could not be read')
      const { settings, modifiedKeys, replaceSettings } = store.getState()
      const reset = resetAiSettings(settings, modifiedKeys, platformKind())
      changeCount++
      replaceSettings(reset.settings, reset.modifiedKeys)
      if (!(await save(reset.settings))) throw new Error('The settings could not be saved')
      if (!(await settingsStorageOperations.resetAIData(getStorage())))
        throw new Error('Failed to clear AI database data')
      // The new watch finds the notes that have no embeddings any more.
      featureService('vault-watch')?.beginAnew()
    },

    exportSettings: (): string => exportedText(store.getState().settings),
    importSettings(text: string): boolean {
      const imported = parseImportedSettings(text, store.getState().settings)
      if (!imported.ok) return false
      replaceAll(imported.settings, imported.modifiedKeys)
      return true
    },

    isSecretStored,
    forceReindexSearch: () => settingsMaintenanceOperations.forceReindex(getSettingsMaintenancePort()),
    ...bindPort(settingsNativeOptionOperations, getSettingsNativeOptionsPort),
  }
  const { forceReindex: _, ...maintenance } = bindPort(settingsMaintenanceOperations, getSettingsMaintenancePort)
  return { ...service, ...maintenance }
}

export type SettingsService = ReturnType<typeof createSettingsService>
