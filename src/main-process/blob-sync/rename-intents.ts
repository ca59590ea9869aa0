import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { isAtOrBelow, pathAfterMove, toAbsoluteVaultPath, toVaultRelativePath } from '#shared/paths/index.ts'
import type { Scope } from '../database/types.ts'
import { parseRenameIntents, type RenameIntent } from './rename-intent.ts'
import { changeStoredList, readPreference, vaultListKey } from './stored-list.ts'
import { connectedVaultId, VAULT_CONNECTIONS_KEY } from './vault-connections.ts'

const keyOf = (remoteVaultId: string) => vaultListKey('renameIntents', remoteVaultId)

/** The synced files by their paths of now: the sync state follows a rename only with the next run. */
function listTrackedFiles(db: Scope, remoteVaultId: string) {
  return db.transaction(async (scope) => {
    const rows = await scope.query<{ path: string; blobId: string; localHash: string }>(
      'SELECT file_path AS path, blob_id AS blobId, local_hash AS localHash FROM sync_state WHERE vault_id = ?',
      [remoteVaultId],
    )
    const files = new Map(rows.map((row) => [row.blobId, row]))
    for (const { status, pairs } of await renameIntentStore.list(scope, remoteVaultId)) {
      if (status !== 'applied') continue
      for (const { oldPath, newPath, blobId } of pairs) {
        const file = files.get(blobId)
        if (file?.path === oldPath) file.path = newPath
      }
    }
    return rows
  })
}

export const renameIntentStore = {
  connectedVaultId: async (db: Scope, vault: string): Promise<string | null> =>
    connectedVaultId(await readPreference(db, VAULT_CONNECTIONS_KEY), vault),

  /** Null when the rename concerns no synced file, or goes to the place of one. */
  async prepareAppRename(
    db: Scope,
    remoteVaultId: string,
    vault: string,
    from: string,
    to: string,
    kind: RenameIntent['kind'],
  ): Promise<RenameIntent | null> {
    const oldRoot = toVaultRelativePath(vault, from)
    const newRoot = toVaultRelativePath(vault, to)
    if (oldRoot === newRoot) return null
    const files = await listTrackedFiles(db, remoteVaultId)
    const pairs = files
      .filter(({ path }) => isAtOrBelow(path, oldRoot))
      .map(({ path, blobId, localHash }) => ({
        oldPath: path,
        newPath: pathAfterMove(path, oldRoot, newRoot),
        blobId,
        localHash,
      }))
    if (pairs.length === 0) return null
    const staying = new Set(files.map(({ path }) => path).filter((path) => !isAtOrBelow(path, oldRoot)))
    const taken = pairs.map(({ newPath }) => newPath).filter((path) => staying.has(path))
    const existing = taken.find((path) => existsSync(toAbsoluteVaultPath(vault, path)))
    if (existing) throw new Error(`Cannot preserve sync identity because ${existing} is already tracked.`)
    // Deleted since the last run: the file takes the place of the one that was there.
    if (taken.length > 0) return null

    const intent: RenameIntent = {
      id: randomUUID(),
      createdAt: Date.now(),
      source: 'app',
      status: 'prepared',
      kind,
      oldRoot,
      newRoot,
      pairs,
    }
    await changeStoredList(db, keyOf(remoteVaultId), parseRenameIntents, (intents) => [...intents, intent])
    return intent
  },

  list: async (db: Scope, remoteVaultId: string): Promise<RenameIntent[]> =>
    parseRenameIntents(await readPreference(db, keyOf(remoteVaultId))),

  /** A move that was found by the file's content. */
  async addExternalRename(db: Scope, remoteVaultId: string, pair: RenameIntent['pairs'][number]): Promise<string> {
    const intent: RenameIntent = {
      id: randomUUID(),
      createdAt: Date.now(),
      source: 'external',
      status: 'applied',
      kind: 'file',
      oldRoot: pair.oldPath,
      newRoot: pair.newPath,
      pairs: [pair],
    }
    await changeStoredList(db, keyOf(remoteVaultId), parseRenameIntents, (intents) => [...intents, intent])
    return intent.id
  },

  markApplied: (db: Scope, remoteVaultId: string, id: string): Promise<void> =>
    changeStoredList(db, keyOf(remoteVaultId), parseRenameIntents, (intents) =>
      intents.map((intent) => (intent.id === id ? { ...intent, status: 'applied' } : intent)),
    ),

  async remove(db: Scope, remoteVaultId: string, ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return
    await changeStoredList(db, keyOf(remoteVaultId), parseRenameIntents, (intents) =>
      intents.filter(({ id }) => !ids.includes(id)),
    )
  },
}

export interface AppRename {
  vault: string | null
  from: string
  to: string
  isFolder(): Promise<boolean>
}

/** Carries out a rename with its intent around it. Without a bound vault it is the rename alone. */
export async function withRenameIntent(
  db: Scope,
  { vault, from, to, isFolder }: AppRename,
  rename: () => Promise<void>,
) {
  const remoteVaultId = vault && (await renameIntentStore.connectedVaultId(db, vault))
  if (!remoteVaultId) return rename()
  const kind = (await isFolder()) ? 'folder' : 'file'
  const intent = await renameIntentStore.prepareAppRename(db, remoteVaultId, vault, from, to, kind)
  if (!intent) return rename()
  try {
    await rename()
  } catch (error) {
    await renameIntentStore.remove(db, remoteVaultId, [intent.id]).catch(() => {})
    throw error
  }
  await renameIntentStore.markApplied(db, remoteVaultId, intent.id).catch((error) => {
    console.error('[files] rename completed but intent status update failed', error)
  })
}
