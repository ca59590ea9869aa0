import { randomUUID } from 'node:crypto'
import { toVaultRelativePath } from '#shared/paths/index.ts'
import type { Scope } from '../database/types.ts'
import { changeStoredList, readPreference } from './stored-list.ts'
import { connectedVaultId, VAULT_CONNECTIONS_KEY } from './vault-connections.ts'

/** A rename, noted before it happens, so that the next sync run moves the cloud's file instead of sending a new one. */
export interface RenameIntent {
  id: string
  createdAt: number
  source: 'app' | 'external'
  status: 'prepared' | 'applied'
  kind: 'file' | 'folder'
  oldRoot: string
  newRoot: string
  pairs: { oldPath: string; newPath: string; blobId: string; localHash: string }[]
}

const keyOf = (remoteVaultId: string) => `sync.renameIntents.${remoteVaultId}`

/** Damaged notes are never replaced: they may be all that is left of an interrupted rename. */
function parseIntents(stored: string | null): RenameIntent[] {
  let intents: unknown = []
  try {
    if (stored) intents = JSON.parse(stored)
  } catch {
    intents = null
  }
  if (Array.isArray(intents) && intents.every((intent) => typeof intent?.id === 'string')) return intents
  throw new Error('Saved rename recovery data is invalid. Sync was stopped without changing it.')
}

const isWithin = (path: string, root: string) => path === root || path.startsWith(`${root}/`)

export const renameIntentStore = {
  connectedVaultId: async (db: Scope, vault: string): Promise<string | null> =>
    connectedVaultId(await readPreference(db, VAULT_CONNECTIONS_KEY), vault),

  /** Answers null when the rename concerns no synced file. */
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
    const rows = await db.query<{ file_path: string; blob_id: string; local_hash: string }>(
      'SELECT file_path, blob_id, local_hash FROM sync_state WHERE vault_id = ?',
      [remoteVaultId],
    )
    const moved = rows.filter(({ file_path }) => isWithin(file_path, oldRoot))
    if (moved.length === 0) return null
    const staying = new Set(rows.filter((row) => !moved.includes(row)).map(({ file_path }) => file_path))
    const pairs = moved.map(({ file_path, blob_id, local_hash }) => ({
      oldPath: file_path,
      newPath: newRoot + file_path.slice(oldRoot.length),
      blobId: blob_id,
      localHash: local_hash,
    }))
    const taken = pairs.find(({ newPath }) => staying.has(newPath))
    if (taken) throw new Error(`Cannot preserve sync identity because ${taken.newPath} is already tracked.`)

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
    await changeStoredList(db, keyOf(remoteVaultId), parseIntents, (intents) => [...intents, intent])
    return intent
  },

  list: async (db: Scope, remoteVaultId: string): Promise<RenameIntent[]> =>
    parseIntents(await readPreference(db, keyOf(remoteVaultId))),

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
    await changeStoredList(db, keyOf(remoteVaultId), parseIntents, (intents) => [...intents, intent])
    return intent.id
  },

  markApplied: (db: Scope, remoteVaultId: string, id: string): Promise<void> =>
    changeStoredList(db, keyOf(remoteVaultId), parseIntents, (intents) =>
      intents.map((intent) => (intent.id === id ? { ...intent, status: 'applied' } : intent)),
    ),

  async remove(db: Scope, remoteVaultId: string, ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return
    await changeStoredList(db, keyOf(remoteVaultId), parseIntents, (intents) =>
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
