import type { AppBridge } from '#shared/channels/index.ts'
import type { ScannedEntry } from '#shared/channels/watcher.ts'
import { forwardSlashPath } from '#shared/paths/index.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { scanVaultOnce } from './scan-vault.ts'

/** The functions of a platform for vault folders, any of which may be missing. */
export type VaultPort = Partial<
  Pick<AppBridge, 'pathExists' | 'canBeVault' | 'selectFolder' | 'createFreshVault' | 'startWatching' | 'stopWatching'>
> & {
  scanVault?(vaultPath: string): Promise<ScannedEntry[]>
  /** Opens the index of another vault. If this fails, the old one is still open. */
  forceReindex?(nextVault: string): Promise<unknown>
}

export function getVaultPort(): VaultPort {
  const bridge = findAppBridge()
  return (
    getPlatformPort<VaultPort>('vault') ?? {
      pathExists: bridge?.pathExists,
      canBeVault: bridge?.canBeVault,
      selectFolder: bridge?.selectFolder,
      createFreshVault: bridge?.createFreshVault,
      startWatching: bridge?.startWatching,
      stopWatching: bridge?.stopWatching,
      scanVault: bridge?.scanVault && scanVaultOnce,
      // The main process stores which vault is open together with its index.
      forceReindex: bridge?.storeVaultPath,
    }
  )
}

type FreshVault = Awaited<ReturnType<AppBridge['createFreshVault']>>

export const vaultOperations = {
  pathExists: async (port: VaultPort, path: string): Promise<boolean> =>
    port.pathExists ? port.pathExists(path) : true,
  /** Returns false for folders that hold more than the user's own files. */
  canBeVault: async (port: VaultPort, path: string): Promise<boolean> => (await port.canBeVault?.(path)) ?? true,
  async selectFolder(port: VaultPort): Promise<string | null> {
    const folder = await port.selectFolder?.()
    return folder ? forwardSlashPath(folder) : null
  },
  createFreshVault: async (
    port: VaultPort,
    seedFiles: { name: string; content: string }[],
    folderName?: string,
  ): Promise<FreshVault> =>
    port.createFreshVault?.(seedFiles, folderName) ?? {
      success: false,
      error: 'Fresh vault creation is not available',
    },
  canSelectFolder: (port: VaultPort): boolean => port.selectFolder !== undefined,
  canCreateFreshVault: (port: VaultPort): boolean => port.createFreshVault !== undefined,
  stopWatching: async (port: VaultPort): Promise<void> => void (await port.stopWatching?.()),
  scan: async (port: VaultPort, vaultPath: string): Promise<ScannedEntry[]> =>
    (await port.scanVault?.(vaultPath)) ?? [],
  forceReindex: async (port: VaultPort, nextVault: string): Promise<void> =>
    void (await port.forceReindex?.(nextVault)),
}
