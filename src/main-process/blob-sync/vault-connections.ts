import { realpathSync } from 'node:fs'
import { isAbsolute, parse, resolve } from 'node:path'
import { canonicalizeVaultPath, comparePaths } from '#shared/paths/index.ts'
import type { SyncPreferences } from '#shared/sync/index.ts'

/** Preference that tells which local folder is bound to which cloud vault. */
export const VAULT_CONNECTIONS_KEY = 'sync.vault_connections'

/** Canonical folder to cloud vault. */
export type VaultConnections = ReadonlyMap<string, string>

export type VaultConnectionsEvidence =
  | { state: 'empty' | 'verified'; connections: VaultConnections }
  /** Damaged, or no longer true on this disk. It is left as it stands, and nothing is synced by it. */
  | { state: 'unverified'; connections?: undefined }

const LONGEST_PATH = 4096
const UNVERIFIED: VaultConnectionsEvidence = { state: 'unverified' }

export const isValidRemoteVaultId = (id: unknown): id is string =>
  typeof id === 'string' && /^[^\u0000-\u001f\u007f-\u009f]{1,200}$/u.test(id)

export function isValidBindingPath(path: unknown): path is string {
  if (typeof path !== 'string' || path.length > LONGEST_PATH || path.includes('\0') || !isAbsolute(path)) return false
  const full = resolve(path)
  return parse(full).root !== full
}

const isStoredFolder = (path: string) => isValidBindingPath(path) && canonicalizeVaultPath(path) === path

/** No folder within another, and no cloud vault twice. */
export function areConnectionsDisjoint(connections: VaultConnections): boolean {
  const folders = [...connections.keys()]
  return (
    new Set(connections.values()).size === folders.length &&
    folders.every((folder, index) =>
      folders.slice(index + 1).every((other) => comparePaths(folder, other) === 'disjoint'),
    )
  )
}

/** A folder that is gone stays bound, since its disk may only be unplugged. */
function isStillThere(folder: string, realPath: (path: string) => string): boolean {
  let real: string
  try {
    real = realPath(folder)
  } catch {
    return true
  }
  return canonicalizeVaultPath(real) === folder
}

/** Reads the stored connections and checks them against the disk. Never throws. */
export function parseVaultConnections(
  stored: string | null | undefined,
  realPath: (path: string) => string = realpathSync.native,
): VaultConnectionsEvidence {
  if (!stored) return { state: 'empty', connections: new Map() }
  try {
    const value: unknown = JSON.parse(stored)
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return UNVERIFIED
    const connections = new Map<string, string>()
    for (const [folder, id] of Object.entries(value)) {
      if (!isValidRemoteVaultId(id) || !isStoredFolder(folder) || !isStillThere(folder, realPath)) return UNVERIFIED
      connections.set(folder, id)
    }
    if (connections.size === 0) return { state: 'empty', connections }
    return areConnectionsDisjoint(connections) ? { state: 'verified', connections } : UNVERIFIED
  } catch {
    return UNVERIFIED
  }
}

/** The cloud vault that the folder is bound to; null when there is none or the connections can't be trusted. */
export function connectedVaultId(stored: string | null | undefined, folder: string | null): string | null {
  if (!stored || !folder) return null
  const { connections } = parseVaultConnections(stored)
  try {
    return connections?.get(canonicalizeVaultPath(folder)) ?? null
  } catch {
    return null
  }
}

/** The stored connections can't be trusted: recovery has to look at them first. */
export class SyncVaultConnectionsRecoveryRequiredError extends Error {
  override readonly name = 'SyncVaultConnectionsRecoveryRequiredError'
  readonly code = 'recovery_required'

  constructor() {
    super('Stored sync vault connections could not be verified')
  }
}

export interface VaultConnectionPreferences extends SyncPreferences {
  /** The real path of an existing folder, with forward slashes. */
  canonicalizeEndpoint(path: string): Promise<string>
}

const connectionsEqual = (a: VaultConnections, b: VaultConnections) =>
  a.size === b.size && [...a].every(([folder, id]) => b.get(folder) === id)

export async function saveVaultConnections(preferences: SyncPreferences, connections: VaultConnections): Promise<void> {
  await preferences.setPreference(VAULT_CONNECTIONS_KEY, JSON.stringify(Object.fromEntries(connections)))
  const stored = parseVaultConnections(await preferences.getPreference(VAULT_CONNECTIONS_KEY), (path) => path)
  if (!stored.connections || !connectionsEqual(stored.connections, connections))
    throw new SyncVaultConnectionsRecoveryRequiredError()
}

export const canonicalBindingPath = async (
  { canonicalizeEndpoint }: Pick<VaultConnectionPreferences, 'canonicalizeEndpoint'>,
  path: string,
): Promise<string> => canonicalizeVaultPath(await canonicalizeEndpoint(path))

/** The same connections by the real paths of their folders. */
export async function canonicalizeConnections(
  preferences: Pick<VaultConnectionPreferences, 'canonicalizeEndpoint'>,
  connections: VaultConnections,
): Promise<VaultConnections> {
  const canonical = new Map<string, string>()
  for (const [folder, id] of connections) {
    const path = await canonicalBindingPath(preferences, folder).catch(() => canonicalizeVaultPath(folder))
    if ((canonical.get(path) ?? id) !== id) throw new Error(`conflicting persisted sync endpoints: ${path}`)
    canonical.set(path, id)
  }
  return canonical
}
