import { forwardSlashPath, isBelow } from '#shared/paths/index.ts'
import type { Scope } from '../database/types.ts'
import { getSyncStateRow } from './ground/index.ts'

export const SyncBlobIdLookup = {
  /** The blob of a vault file, by which its versions are found; null for a file that was never synced. */
  async getBlobId(db: Scope, filePath: string, vaultPath: string, remoteVaultId: string): Promise<string | null> {
    const file = forwardSlashPath(filePath)
    const vault = forwardSlashPath(vaultPath).replace(/\/$/, '')
    const isInside = isBelow(file.toLowerCase(), vault.toLowerCase())
    const path = isInside ? file.slice(vault.length) : `/${file.replace(/^\//, '')}`
    return (await getSyncStateRow(db, path, remoteVaultId))?.blob_id ?? null
  },
}
