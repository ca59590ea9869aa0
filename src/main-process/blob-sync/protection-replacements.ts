import { randomUUID } from 'node:crypto'
import { DAY_MS, forwardSlashPath, isLockedFilePath, withoutClosingSlashes } from '#shared/paths/index.ts'
import type { SyncReplacement } from '#shared/channels/protected-files.ts'
import type { Scope } from '../database/types.ts'
import { createLockedFileApi } from '../vault/files/index.ts'
import { createDeletedFiles } from './changes/deleted-files.ts'
import { changeStoredList, readPreference, vaultListKey } from './stored-list.ts'
import { renameIntentStore } from './rename-intents.ts'

/**
 * Files that others have replaced, so that sync must not ask the user about their deletion: plain files by sealed ones,
 * and conflict copies by the version that the user has chosen.
 */
export interface ProtectionReplacementIntent extends SyncReplacement {
  id: string
  createdAt: number
}

/** Whether the cloud still has the replaced file at its path, and not a new one that has taken its name since. */
export const isUnreplaced = (
  { createdAt }: ProtectionReplacementIntent,
  row: { last_synced_at: number | null } | undefined,
): boolean => row !== undefined && (row.last_synced_at ?? 0) <= createdAt

const LIFETIME = 7 * DAY_MS

const keyOf = (remoteVaultId: string) => vaultListKey('protectionReplacementIntents', remoteVaultId)

const normalized = (paths: readonly string[]) =>
  [...new Set(paths.map((path) => `/${forwardSlashPath(path)}`.replace(/\/{2,}/g, '/')))].sort()

const isPathList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length > 0 && value.every((path) => typeof path === 'string')

function parse(stored: string | null): ProtectionReplacementIntent[] {
  let intents: unknown
  try {
    intents = JSON.parse(stored || '[]')
  } catch {
    return []
  }
  if (!Array.isArray(intents)) return []
  const oldest = Date.now() - LIFETIME
  return intents.filter(
    (intent) => intent?.createdAt > oldest && isPathList(intent.createdPaths) && isPathList(intent.deletedPaths),
  )
}

export const protectionReplacementIntents = {
  async add(
    db: Scope,
    remoteVaultId: string,
    replacement: SyncReplacement,
  ): Promise<ProtectionReplacementIntent | null> {
    const createdPaths = normalized(replacement.createdPaths)
    const deletedPaths = normalized(replacement.deletedPaths)
    if (createdPaths.length === 0 || deletedPaths.length === 0) return null
    const intent = { id: randomUUID(), createdAt: Date.now(), createdPaths, deletedPaths }
    await changeStoredList(db, keyOf(remoteVaultId), parse, (intents) => [...intents, intent])
    return intent
  },

  async list(db: Scope, remoteVaultId: string): Promise<ProtectionReplacementIntent[]> {
    const stored = await readPreference(db, keyOf(remoteVaultId))
    const live = parse(stored)
    if (stored && stored !== JSON.stringify(live))
      await changeStoredList(db, keyOf(remoteVaultId), parse, (intents) => intents)
    return live
  },

  async remove(db: Scope, remoteVaultId: string, ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return
    await changeStoredList(db, keyOf(remoteVaultId), parse, (intents) => intents.filter(({ id }) => !ids.includes(id)))
  },
}

/** Never fails: protecting a note matters more than what sync will ask about it. */
export async function recordProtectionReplacement(
  getDb: () => Scope,
  vault: string | null,
  replacement: SyncReplacement | undefined,
): Promise<void> {
  if (!vault || !replacement) return
  const root = withoutClosingSlashes(forwardSlashPath(vault))
  const below = (path: string) => forwardSlashPath(path).slice(root.length)
  const plainPaths = replacement.deletedPaths.filter((path) => !isLockedFilePath(path)).map(below)
  await createDeletedFiles(createLockedFileApi(), root)
    .forget(plainPaths)
    .catch((error) => console.error('[protected-files] an older copy could not be removed:', error))
  try {
    const db = getDb()
    const remoteVaultId = await renameIntentStore.connectedVaultId(db, vault)
    if (!remoteVaultId) return
    await protectionReplacementIntents.add(db, remoteVaultId, {
      createdPaths: replacement.createdPaths.map(below),
      deletedPaths: replacement.deletedPaths.map(below),
    })
  } catch (error) {
    console.warn('[protected-files] could not tell sync of replaced files:', error)
  }
}
