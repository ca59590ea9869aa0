/** Which optional kinds of files are synced. */
export interface SyncTypeToggles {
  images: boolean
  audio: boolean
  pdf: boolean
}

/** Reads and writes stored preferences. Each process has its own implementation. */
export interface SyncPreferences {
  getPreference(key: string): Promise<string | null | undefined> | string | null | undefined
  setPreference(key: string, value: string): unknown
}

/** The store as a window's runtime offers it. */
export interface SyncSettingsAdapter {
  getTypeToggles?(): Promise<SyncTypeToggles>
  setTypeToggles?(toggles: Partial<SyncTypeToggles>): Promise<{ ok: true; toggles: SyncTypeToggles }>
  getExcludedFolders?(): Promise<string[]>
  setExcludedFolders?(folders: string): Promise<SavedFolders>
}

export type SavedFolders = { ok: true; folders: string[] } | { ok: false; error: string }

export const DEFAULT_SYNC_TYPE_TOGGLES: Readonly<SyncTypeToggles> = { images: true, audio: true, pdf: true }

const TYPE_TOGGLES = 'sync.type_toggles'
const EXCLUDED_FOLDERS = 'sync.excludedFolders'

const folderNames = (text: string) =>
  text
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean)

function withDefaults(stored: unknown): SyncTypeToggles {
  const given = (typeof stored === 'object' && stored !== null ? stored : {}) as Partial<Record<string, unknown>>
  const toggle = (name: keyof SyncTypeToggles) =>
    typeof given[name] === 'boolean' ? given[name] : DEFAULT_SYNC_TYPE_TOGGLES[name]
  return { images: toggle('images'), audio: toggle('audio'), pdf: toggle('pdf') }
}

export const SyncSettingsStore = {
  async loadTypeToggles(preferences: SyncPreferences): Promise<SyncTypeToggles> {
    const text = await preferences.getPreference(TYPE_TOGGLES)
    try {
      return withDefaults(text ? JSON.parse(text) : null)
    } catch {
      return { ...DEFAULT_SYNC_TYPE_TOGGLES }
    }
  },

  async saveTypeToggles(
    preferences: SyncPreferences,
    changed: Partial<SyncTypeToggles>,
  ): Promise<{ ok: true; toggles: SyncTypeToggles }> {
    const toggles = withDefaults({ ...(await SyncSettingsStore.loadTypeToggles(preferences)), ...changed })
    await preferences.setPreference(TYPE_TOGGLES, JSON.stringify(toggles))
    return { ok: true, toggles }
  },

  async loadExcludedFolders(preferences: SyncPreferences): Promise<string[]> {
    return folderNames((await preferences.getPreference(EXCLUDED_FOLDERS)) ?? '')
  },

  async saveExcludedFolders(preferences: SyncPreferences, text: unknown): Promise<SavedFolders> {
    if (typeof text !== 'string') return { ok: false, error: 'invalid arguments' }
    const folders = folderNames(text)
    await preferences.setPreference(EXCLUDED_FOLDERS, folders.join(','))
    return { ok: true, folders }
  },

  getTypeToggles: async (adapter?: SyncSettingsAdapter): Promise<SyncTypeToggles> =>
    (await adapter?.getTypeToggles?.()) ?? { ...DEFAULT_SYNC_TYPE_TOGGLES },

  setTypeToggles: async (adapter: SyncSettingsAdapter | undefined, changed: Partial<SyncTypeToggles>) =>
    (await adapter?.setTypeToggles?.(changed)) ?? {
      ok: true as const,
      toggles: { ...DEFAULT_SYNC_TYPE_TOGGLES, ...changed },
    },

  getExcludedFolders: async (adapter?: SyncSettingsAdapter): Promise<string[]> =>
    (await adapter?.getExcludedFolders?.()) ?? [],

  setExcludedFolders: async (adapter: SyncSettingsAdapter | undefined, folders: string[]): Promise<SavedFolders> =>
    (await adapter?.setExcludedFolders?.(folders.join(','))) ?? { ok: true, folders },
}
