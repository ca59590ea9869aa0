import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { checkBindingPathConflict } from '#shared/paths/index.ts'
import type { BindingEndpoint, BindVaultResult } from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import { createLocalFileSystem } from '../../vault/files/index.ts'
import { isValidBindingEndpoint } from '../binding-identity.ts'
import { readPreference, writePreference } from '../stored-list.ts'
import {
  parseVaultConnections,
  realFolder,
  VAULT_CONNECTIONS_KEY,
  type VaultConnections,
} from '../vault-connections.ts'

/** In the root of a bound folder: the id of its cloud vault, so that a moved folder is known again. */
const VAULT_SYNC_MARKER_FILE = '.yorv-sync'

class SyncVaultConnectionsRecoveryRequiredError extends Error {
  override readonly name = 'SyncVaultConnectionsRecoveryRequiredError'
  readonly code = 'recovery_required'
  constructor() {
    super('Stored sync vault connections could not be verified')
  }
}

const INVALID = { ok: false, error: 'invalid arguments' } as const

/** The connections; throws when they can't be trusted. */
export function verifiedConnections(stored: string | null): VaultConnections {
  const { connections } = parseVaultConnections(stored)
  if (!connections) throw new SyncVaultConnectionsRecoveryRequiredError()
  return connections
}

/** Throws instead of storing what no later read would trust. */
export async function writeConnections(db: Scope, connections: VaultConnections): Promise<void> {
  const text = JSON.stringify(Object.fromEntries(connections))
  if (!parseVaultConnections(text).connections) throw new Error('Invalid vault connections')
  await writePreference(db, VAULT_CONNECTIONS_KEY, text)
}

const change = (db: Scope, work: (connections: VaultConnections) => BindVaultResult | Map<string, string>) =>
  db.transaction(async (scope): Promise<BindVaultResult | null> => {
    const changed = work(verifiedConnections(await readPreference(scope, VAULT_CONNECTIONS_KEY)))
    if (!(changed instanceof Map)) return changed
    await writeConnections(scope, changed)
    return null
  })

async function add(
  db: Scope,
  { localPath, remoteVaultId }: BindingEndpoint,
  withoutOld: (connections: VaultConnections) => VaultConnections,
): Promise<BindVaultResult> {
  const canonicalPath = isValidBindingEndpoint({ localPath, remoteVaultId }) && realFolder(localPath)
  if (!canonicalPath) return INVALID
  try {
    const refused = await change(db, (stored) => {
      const connections = withoutOld(stored)
      if (connections.get(canonicalPath) === remoteVaultId) return { ok: true, canonicalPath }
      const conflict = checkBindingPathConflict(canonicalPath, remoteVaultId, connections)
      if (!conflict.ok) return { ok: false, error: conflict.code, conflictingPath: conflict.conflictingPath }
      return new Map([...connections, [canonicalPath, remoteVaultId]])
    })
    return refused ?? { ok: true, canonicalPath }
  } catch (error) {
    return error instanceof SyncVaultConnectionsRecoveryRequiredError
      ? { ok: false, error: 'recovery_required' }
      : INVALID
  }
}

/** Which folder is bound to which cloud vault. */
export const vaultConnectionRegistry = {
  bindVault: (db: Scope, binding: BindingEndpoint): Promise<BindVaultResult> =>
    add(db, binding, (connections) => connections),

  /**
   * Binds a folder again that was moved, even if a link took its old place. One that was copied stays unbound: the
   * original is still there.
   */
  rebindMovedVault: (db: Scope, binding: BindingEndpoint): Promise<BindVaultResult> =>
    add(db, binding, (connections) => {
      const old = [...connections].find(([, id]) => id === binding.remoteVaultId)?.[0]
      return new Map([...connections].filter(([folder]) => folder !== old || realFolder(folder) === folder))
    }),

  /** Throws when they can't be trusted. */
  clearConnections: (db: Scope): Promise<unknown> => change(db, () => new Map()),
}

const files = createLocalFileSystem()
const markerOf = (folder: string) => join(folder, VAULT_SYNC_MARKER_FILE)
const ignoreMissing = (error: NodeJS.ErrnoException) => {
  if (error.code !== 'ENOENT') throw error
  return null
}

/** Returns null if the folder has no marker, and throws if the marker can't be read. */
const readMarker = async (folder: string): Promise<string | null> =>
  (await files.readFile(markerOf(folder)).catch(ignoreMissing))?.trim() || null

export const vaultSyncMarker = {
  read: (folder: string): Promise<string | null> => readMarker(folder).catch(() => null),
  write: (folder: string, remoteVaultId: string): Promise<void> => writeFile(markerOf(folder), remoteVaultId),
  async remove(folder: string): Promise<{ previousRemoteVaultId: string | null }> {
    const previousRemoteVaultId = await readMarker(folder)
    await rm(markerOf(folder), { force: true })
    return { previousRemoteVaultId }
  },
}
