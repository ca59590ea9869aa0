import type { AppBridge } from '#shared/channels/index.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { openEditorRegistry } from '../note-files/open-editor-registry.ts'

type SettingsRecord = Record<string, unknown>

export interface SettingsStoragePort {
  loadSettings?(): Promise<SettingsRecord | null>
  saveSettings?(settings: SettingsRecord, changed?: string[]): Promise<boolean>
  resetAIData?(): Promise<boolean>
  purgeTasksForExcludedFolders?(): Promise<{ purgedNotePaths: string[]; orphanedCount: number } | null>
}

export type SettingsMaintenancePort = Partial<
  Pick<AppBridge, 'getUpdateState' | 'onUpdateStateChanged' | 'onSettingsSynced' | 'checkForUpdates' | 'installUpdate'>
> & {
  /** Returns whether the index was emptied. */
  forceReindex?(): Promise<boolean>
  reload?(): void
}

export type SettingsNativeOptionsPort = Partial<
  Pick<AppBridge, 'listVaultFolders' | 'listSystemFonts' | 'ollamaListModels'>
>

export const getSettingsStoragePort = (): SettingsStoragePort =>
  getPlatformPort<SettingsStoragePort>('settingsStorage') ?? {
    loadSettings: async () => (await findAppBridge()?.loadSettings?.()) ?? null,
    saveSettings: async (settings, changed) => (await findAppBridge()?.saveSettings?.(settings, changed)) ?? false,
    resetAIData: async () => (await findAppBridge()?.resetAIData?.()) ?? true,
    purgeTasksForExcludedFolders: async () => (await findAppBridge()?.purgeTasksForExcludedFolders?.()) ?? null,
  }

export const getSettingsMaintenancePort = (): SettingsMaintenancePort =>
  getPlatformPort<SettingsMaintenancePort>('settingsMaintenance') ?? {
    getUpdateState: findAppBridge()?.getUpdateState,
    onUpdateStateChanged: findAppBridge()?.onUpdateStateChanged,
    onSettingsSynced: findAppBridge()?.onSettingsSynced,
    checkForUpdates: findAppBridge()?.checkForUpdates,
    installUpdate: findAppBridge()?.installUpdate,
    forceReindex: () => getRuntime().searchIndexes.forceReindex(),
    // Each note keeps a copy of what could not be saved.
    reload: () =>
      void openEditorRegistry
        .flush()
        .catch(() => {})
        .finally(() => location.reload()),
  }

export const getSettingsNativeOptionsPort = (): SettingsNativeOptionsPort =>
  getPlatformPort<SettingsNativeOptionsPort>('settingsNativeOptions') ?? findAppBridge() ?? {}

export const settingsStorageOperations = {
  load: async (port: SettingsStoragePort) => (await port.loadSettings?.()) ?? null,
  save: async (port: SettingsStoragePort, settings: SettingsRecord, changed?: string[]) =>
    (await port.saveSettings?.(settings, changed)) ?? false,
  resetAIData: async (port: SettingsStoragePort) => (await port.resetAIData?.()) !== false,
  purgeTasksForExcludedFolders: async (port: SettingsStoragePort) =>
    (await port.purgeTasksForExcludedFolders?.()) ?? null,
}

type Listener<Member extends 'onUpdateStateChanged' | 'onSettingsSynced'> = Parameters<AppBridge[Member]>[0]

export const settingsMaintenanceOperations = {
  getUpdateState: async (port: SettingsMaintenancePort) => (await port.getUpdateState?.()) ?? null,
  onUpdateStateChanged: (port: SettingsMaintenancePort, listener: Listener<'onUpdateStateChanged'>) =>
    port.onUpdateStateChanged?.(listener),
  onSettingsSynced: (port: SettingsMaintenancePort, listener: Listener<'onSettingsSynced'>) =>
    port.onSettingsSynced?.(listener),
  checkForUpdates: async (port: SettingsMaintenancePort) => (await port.checkForUpdates?.()) ?? null,
  installUpdate: async (port: SettingsMaintenancePort) => (port.installUpdate ? await port.installUpdate() : false),
  /** The page then starts anew and fills the index; with the old index still there it stays as it is. */
  async forceReindex(port: SettingsMaintenancePort): Promise<boolean> {
    if (!(await port.forceReindex?.())) return false
    port.reload?.()
    return true
  },
}

export const settingsNativeOptionOperations = {
  listVaultFolders: async (port: SettingsNativeOptionsPort, vaultPath: string) =>
    (await port.listVaultFolders?.(vaultPath)) ?? { success: false, folders: [], error: 'Folder listing unavailable' },
  listSystemFonts: async (port: SettingsNativeOptionsPort) =>
    (await port.listSystemFonts?.()) ?? { ok: false, fonts: [], error: 'System fonts unavailable' },
  listOllamaModels: async (port: SettingsNativeOptionsPort, url: string) =>
    (await port.ollamaListModels?.(url)) ?? { ok: false, models: [], error: 'Ollama model listing unavailable' },
}
