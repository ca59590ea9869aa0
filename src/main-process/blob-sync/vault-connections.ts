import { realpathSync } from 'node:fs'
import { canonicalizeVaultPath, checkBindingPathConflict } from '#shared/paths/index.ts'
import type { BindingEndpoint } from '#shared/sync/service/index.ts'
import { isValidBindingEndpoint } from './binding-identity.ts'

/** Preference that stores which local folder is bound to which cloud vault. */
export const VAULT_CONNECTIONS_KEY = 'sync.vault_connections'

/** Canonical folder to cloud vault. */
export type VaultConnections = ReadonlyMap<string, string>

export type VaultConnectionsEvidence =
  | { state: 'empty' | 'verified'; connections: VaultConnections }
  /** The stored connections are damaged. They stay as they are, and sync doesn't use them. */
  | { state: 'unverified'; connections?: undefined }

const UNVERIFIED: VaultConnectionsEvidence = { state: 'unverified' }

/** Returns the folder's real path as connections store it, or null if the folder doesn't exist. */
export function realFolder(path: string): string | null {
  try {
    return canonicalizeVaultPath(realpathSync.native(path))
  } catch {
    return null
  }
}

/**
 * Reads the stored connections. A folder that is gone stays bound, since its disk may only be unplugged. Never throws.
 */
export function parseVaultConnections(stored: string | null | undefined): VaultConnectionsEvidence {
  if (!stored) return { state: 'empty', connections: new Map() }
  try {
    const value: unknown = JSON.parse(stored)
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return UNVERIFIED
    const connections = new Map<string, string>()
    for (const [localPath, remoteVaultId] of Object.entries(value)) {
      const isSound =
        isValidBindingEndpoint({ localPath, remoteVaultId }) &&
        canonicalizeVaultPath(localPath) === localPath &&
        checkBindingPathConflict(localPath, remoteVaultId, connections).ok
      if (!isSound) return UNVERIFIED
      connections.set(localPath, remoteVaultId)
    }
    return { state: connections.size > 0 ? 'verified' : 'empty', connections }
  } catch {
    return UNVERIFIED
  }
}

/**
 * Returns the folder as the connections name it, with its cloud vault. A link stands for the folder to which it leads,
 * even if that took the link's place later. Returns null if the folder isn't bound.
 */
export function findConnection(connections: VaultConnections, folder: string): BindingEndpoint | null {
  try {
    const localPath = realFolder(folder) ?? canonicalizeVaultPath(folder)
    const remoteVaultId = connections.get(localPath)
    return remoteVaultId ? { localPath, remoteVaultId } : null
  } catch {
    // No absolute path.
    return null
  }
}

/** Returns the cloud vault to which the folder is bound; null also if the stored connections are damaged. */
export function connectedVaultId(stored: string | null | undefined, folder: string | null): string | null {
  if (!stored || !folder) return null
  const { connections } = parseVaultConnections(stored)
  return connections ? (findConnection(connections, folder)?.remoteVaultId ?? null) : null
}
