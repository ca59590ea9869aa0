import type { ScannedEntry } from '#shared/channels/watcher.ts'
import { findAppBridge } from '../runtime/bridge.ts'

const running = new Map<string, Promise<ScannedEntry[]>>()

/** Lists every entry of a vault. After a vault was opened several ask for that at once, and share the answer. */
export function scanVaultOnce(vaultPath: string): Promise<ScannedEntry[]> {
  let scan = running.get(vaultPath)
  if (!scan) {
    scan = Promise.resolve(findAppBridge()?.scanVault?.(vaultPath) ?? [])
    running.set(vaultPath, scan)
    const end = () => running.delete(vaultPath)
    scan.then(end, end)
  }
  return scan
}
