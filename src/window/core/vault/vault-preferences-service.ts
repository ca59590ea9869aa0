import { parseWorkspaceSession, SESSION_PREFERENCE, type WorkspaceSession } from '../workspace/workspace-session.ts'

export interface VaultPreferencesAccessor {
  /** Returns null for each key that was never stored. */
  get<Key extends string>(keys: readonly Key[]): Promise<Record<Key, string | null>>
  set(key: string, value: string): Promise<unknown>
}

export interface VaultPreferences {
  vaultPath: string | null
  recentVaults: string[]
  session: WorkspaceSession
  fileTreeHeight: number
  /** Null if the user never collapsed or expanded the sidebar. */
  sidebarCollapsed: boolean | null
  rawMode: boolean
}

type Exists = (path: string) => Promise<boolean>

const DEFAULT_TREE_HEIGHT = 300

export const VaultPreferencesService = {
  async load(preferences: VaultPreferencesAccessor, exists: Exists): Promise<VaultPreferences> {
    const stored = await preferences.get([
      'vaultPath',
      'recentVaults',
      SESSION_PREFERENCE,
      'fileTreeHeight',
      'sidebarCollapsed',
      'rawMode',
    ])
    const vaultPath = stored.vaultPath || null
    const recent = VaultPreferencesService.parseRecentVaults(stored.recentVaults)
    // The command that started the program chose this vault, so no window has added it to the list.
    if (vaultPath && !recent.includes(vaultPath)) {
      recent.unshift(vaultPath)
      await preferences.set('recentVaults', JSON.stringify(recent))
    }
    return {
      vaultPath,
      recentVaults: await VaultPreferencesService.pruneRecentVaults(preferences, recent, vaultPath, exists),
      session: parseWorkspaceSession(stored.session),
      fileTreeHeight: Number(stored.fileTreeHeight) || DEFAULT_TREE_HEIGHT,
      sidebarCollapsed: stored.sidebarCollapsed ? stored.sidebarCollapsed === 'true' : null,
      rawMode: stored.rawMode === 'true',
    }
  },

  parseRecentVaults(text: string | null): string[] {
    try {
      const stored: unknown = JSON.parse(text || '[]')
      return Array.isArray(stored) ? stored : []
    } catch (error) {
      console.error('[VaultPreferencesService] Failed to parse recentVaults:', error)
      return []
    }
  },

  /** Removes folders that don't exist any more. */
  async pruneRecentVaults(
    preferences: VaultPreferencesAccessor,
    vaults: string[],
    currentVault: string | null,
    exists: Exists,
  ): Promise<string[]> {
    try {
      // A folder on a disk that doesn't answer may be there.
      const isThere = async (vault: string) => vault === currentVault || exists(vault).catch(() => true)
      const found = await Promise.all(vaults.map(isThere))
      const left = vaults.filter((_, at) => found[at])
      if (left.length < vaults.length) await preferences.set('recentVaults', JSON.stringify(left))
      return left
    } catch (error) {
      console.warn('[VaultPreferencesService] recentVaults prune failed:', error)
      return vaults
    }
  },
}
