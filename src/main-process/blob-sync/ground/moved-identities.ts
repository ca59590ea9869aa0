import { groupBy } from '#shared/group-by.ts'
import { foldPathText, otherFormPath } from '#shared/paths/index.ts'
import type { FolderRename } from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import type { RenameIntent } from '../rename-intent.ts'
import { renameIntentStore } from '../rename-intents.ts'
import { getSyncStateRow, moveSyncStateRow } from './sync-state.ts'
import { listTrackedRows, type TrackedRow } from './tracked-rows.ts'

type MovedPair = RenameIntent['pairs'][number]

export interface MovedIdentities {
  migrated: MovedPair[]
  /** Files that may have been moved to several places, so that the user has to confirm their deletion. */
  ambiguousDeletePaths: Set<string>
  folderRenameByPath: Map<string, FolderRename>
  /** All files of the vault by their current paths. */
  rows: readonly TrackedRow[]
}

type Found = Omit<MovedIdentities, 'rows'>

/**
 * Lets renamed files keep their blobs: those that the program renamed, and those found again by their content or, but
 * for letter case, their name. `isUnseen` tells of what the scan can't say that it is missing.
 */
export async function migrateMovedSyncIdentities(
  db: Scope,
  vaultId: string,
  localHashes: ReadonlyMap<string, string>,
  isUnseen: (path: string) => boolean,
): Promise<MovedIdentities> {
  const result: Found = { migrated: [], ambiguousDeletePaths: new Set(), folderRenameByPath: new Map() }
  /** A note may have been protected since. */
  const isThere = (path: string) => localHashes.has(path) || localHashes.has(otherFormPath(path))
  // Others are about to happen, or were cut off.
  const intents = (await renameIntentStore.list(db, vaultId)).filter(
    ({ status, pairs }) => status === 'applied' || pairs.some(({ newPath }) => localHashes.has(newPath)),
  )
  // A file may have been renamed several times since the last run, and others may have been renamed to its old paths.
  const places = new Map(intents.flatMap(({ pairs }) => pairs.map(({ blobId, newPath }) => [blobId, newPath])))
  for (const [blobId, path] of places) if (!isThere(path)) places.delete(blobId)
  const taken = new Set(places.values())
  const isFree = (path: string) => !localHashes.has(path) || taken.has(path)
  const done: string[] = []
  for (const intent of intents)
    if (await migrateRenameIntent(db, vaultId, { places, isFree }, intent, result)) done.push(intent.id)
  await renameIntentStore.remove(db, vaultId, done)
  const rows = await listTrackedRows(db, vaultId)
  const before = result.migrated.length
  const missing = rows.filter(({ file_path }) => !localHashes.has(file_path) && !isUnseen(file_path))
  if (missing.length > 0) await migrateFound(db, vaultId, localHashes, { rows, missing }, result)
  return { ...result, rows: result.migrated.length > before ? await listTrackedRows(db, vaultId) : rows }
}

const move = (db: Scope, vaultId: string, { oldPath, newPath }: MovedPair) =>
  moveSyncStateRow(db, { oldPath, newPath, vaultId, markPendingRename: true, alreadyInTransaction: false })

/** Once a file was deleted everywhere, nothing of its renames is left to do. */
async function isTracked(db: Scope, vaultId: string, blobId: string): Promise<boolean> {
  const rows = await db.query('SELECT 1 FROM sync_state WHERE blob_id = ? AND vault_id = ? LIMIT 1', [blobId, vaultId])
  return rows.length > 0
}

async function migrateRenameIntent(
  db: Scope,
  vaultId: string,
  { places, isFree }: { places: ReadonlyMap<string, string>; isFree(path: string): boolean },
  { id, source, kind, oldRoot, newRoot, pairs }: RenameIntent,
  { migrated, folderRenameByPath }: Found,
): Promise<boolean> {
  let isDone = true
  for (const pair of pairs) {
    const { oldPath, newPath, blobId } = pair
    if (source === 'app' && kind === 'folder') folderRenameByPath.set(newPath, { groupId: id, oldRoot, newRoot })
    const place = places.get(blobId)
    if (!place) {
      isDone &&= !(await isTracked(db, vaultId, blobId))
      continue
    }
    const row = await getSyncStateRow(db, oldPath, vaultId)
    // A new file that has taken the old name goes on as the old one, and this one is new.
    const hasLeft = row?.blob_id === blobId && oldPath !== place && isFree(oldPath)
    if (hasLeft && (await move(db, vaultId, pair))) migrated.push(pair)
  }
  return isDone
}

async function migrateFound(
  db: Scope,
  vaultId: string,
  localHashes: ReadonlyMap<string, string>,
  { rows, missing }: Record<'rows' | 'missing', readonly TrackedRow[]>,
  { migrated, ambiguousDeletePaths }: Found,
): Promise<void> {
  const tracked = new Set(rows.map(({ file_path }) => file_path))
  const untracked = [...localHashes.keys()].filter((path) => !tracked.has(path))
  if (untracked.length === 0) return

  async function migrate({ file_path: oldPath, blob_id: blobId }: TrackedRow, newPath: string): Promise<void> {
    const pair = { oldPath, newPath, blobId, localHash: localHashes.get(newPath)! }
    const intentId = await renameIntentStore.addExternalRename(db, vaultId, pair)
    if (await move(db, vaultId, pair)) {
      migrated.push(pair)
      await renameIntentStore.remove(db, vaultId, [intentId])
    } else ambiguousDeletePaths.add(oldPath)
  }

  const byName = new Map(untracked.map((path) => [foldPathText(path), path]))
  const others: TrackedRow[] = []
  for (const row of missing) {
    // Edited since, it is still the same file.
    const name = foldPathText(row.file_path)
    const respelled = byName.get(name)
    if (respelled === undefined) others.push(row)
    else if (byName.delete(name)) await migrate(row, respelled)
  }
  const byContent = groupBy(byName.values(), (path) => localHashes.get(path)!)
  for (const [hash, gone] of groupBy(others, ({ local_hash }) => local_hash)) {
    const found = byContent.get(hash) ?? []
    if (gone.length === 1 && found.length === 1) await migrate(gone[0]!, found[0]!)
    else if (found.length > 0) for (const { file_path } of gone) ambiguousDeletePaths.add(file_path)
  }
}
