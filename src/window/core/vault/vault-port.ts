import type { AppBridge } from '#shared/channels/index.ts'
import type { ScannedEntry } from '#shared/channels/watcher.ts'
import { forwardSlashPath } from '#shared/paths/index.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { scanVaultOnce } from './scan-vault.ts'

/** The functions of a platform for vault folders, any of which may be missing. */
export type VaultPort = Partial<
  Pick<
    AppBridge,
    'pathExists' | 'canBeVault' | 'selectFolder' | 'createFreshVault' | 'startWatching' | 'stopWatching' | 'forgetVault'
  >
> & {
  scanVault?(vaultPath: string): Promise<ScannedEntry[]>
  /** Prepares the index for another vault. Returns whether it holds nothing of the old one any more. */
  forceReindex?(nextVault: string): Promise<boolean>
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
      forgetVault: bridge?.forgetVault,
      scanVault: bridge?.scanVault && scanVaultOnce,
      forceReindex: (nextVault) => getRuntime().searchIndexes.forceReindex(nextVault),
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
  /** Throws if the index still has rows of the old vault. */
  async forceReindex(port: VaultPort, nextVault: string): Promise<void> {
    await port.forgetVault?.()
    if ((await port.forceReindex?.(nextVault)) === false) throw new Error('The index could not be reset')
  },
}
