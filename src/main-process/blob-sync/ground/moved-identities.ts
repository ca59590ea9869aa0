import { groupBy } from '#shared/group-by.ts'
import type { FolderRename } from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import type { RenameIntent } from '../rename-intent.ts'
import { renameIntentStore } from '../rename-intents.ts'
import { getSyncStateRow, moveSyncStateRow } from './sync-state.ts'
import { listTrackedRows, type TrackedRow } from './tracked-rows.ts'

type MovedPair = RenameIntent['pairs'][number]

export interface MovedIdentities {
  migrated: MovedPair[]
  /** It is unclear where these files went, so that their deletion needs the user. */
  ambiguousDeletePaths: Set<string>
  folderRenameByPath: Map<string, FolderRename>
  /** All of the vault, by the paths of now. */
  rows: readonly TrackedRow[]
}

type Found = Omit<MovedIdentities, 'rows'>

/** Lets renamed files keep their blobs: those that the program renamed, and those found again by their content. */
export async function migrateMovedSyncIdentities(
  db: Scope,
  vaultId: string,
  localHashes: ReadonlyMap<string, string>,
): Promise<MovedIdentities> {
  const result: Found = { migrated: [], ambiguousDeletePaths: new Set(), folderRenameByPath: new Map() }
  const intents = await renameIntentStore.list(db, vaultId)
  const existedAfter = rewindRenames(intents, localHashes)
  const done: string[] = []
  for (const [index, intent] of intents.entries())
    if (await migrateRenameIntent(db, vaultId, existedAfter[index]!, intent, result)) done.push(intent.id)
  await renameIntentStore.remove(db, vaultId, done)
  const rows = await listTrackedRows(db, vaultId)
  const before = result.migrated.length
  await migrateByContent(db, vaultId, localHashes, rows, result)
  return { ...result, rows: result.migrated.length > before ? await listTrackedRows(db, vaultId) : rows }
}

const move = (db: Scope, vaultId: string, { oldPath, newPath }: MovedPair) =>
  moveSyncStateRow(db, { oldPath, newPath, vaultId, markPendingRename: true, alreadyInTransaction: false })

/** Which files there were after each rename. A file may have been renamed several times since the last run. */
function rewindRenames(
  intents: readonly RenameIntent[],
  localHashes: ReadonlyMap<string, string>,
): ((path: string) => boolean)[] {
  let undone: ReadonlyMap<string, boolean> = new Map()
  const steps = intents.toReversed().map(({ pairs }) => {
    const later = undone
    const exists = (path: string) => later.get(path) ?? localHashes.has(path)
    const moved = pairs.filter(({ newPath }) => exists(newPath))
    undone = new Map([
      ...later,
      ...moved.map(({ newPath }): [string, boolean] => [newPath, false]),
      ...moved.map(({ oldPath }): [string, boolean] => [oldPath, true]),
    ])
    return exists
  })
  return steps.toReversed()
}

async function migrateRenameIntent(
  db: Scope,
  vaultId: string,
  existed: (path: string) => boolean,
  { id, source, kind, oldRoot, newRoot, pairs }: RenameIntent,
  { migrated, ambiguousDeletePaths, folderRenameByPath }: Found,
): Promise<boolean> {
  let isDone = true
  for (const pair of pairs) {
    const { oldPath, newPath, blobId } = pair
    if (source === 'app' && kind === 'folder') folderRenameByPath.set(newPath, { groupId: id, oldRoot, newRoot })
    const [oldRow, newRow] = await Promise.all([
      getSyncStateRow(db, oldPath, vaultId),
      getSyncStateRow(db, newPath, vaultId),
    ])
    if (!oldRow && newRow?.blob_id === blobId) continue
    if (existed(oldPath) || !existed(newPath)) {
      isDone = false
      if (existed(oldPath) && existed(newPath)) ambiguousDeletePaths.add(oldPath)
      continue
    }
    const canMove = oldRow?.blob_id === blobId && (!newRow || newRow.blob_id === blobId)
    if (canMove && (await move(db, vaultId, pair))) migrated.push(pair)
    else {
      isDone = false
      ambiguousDeletePaths.add(oldPath)
    }
  }
  return isDone
}

async function migrateByContent(
  db: Scope,
  vaultId: string,
  localHashes: ReadonlyMap<string, string>,
  rows: readonly TrackedRow[],
  { migrated, ambiguousDeletePaths }: Found,
): Promise<void> {
  const missing = groupBy(
    rows.filter(({ file_path }) => !localHashes.has(file_path)),
    ({ local_hash }) => local_hash,
  )
  if (missing.size === 0) return
  const tracked = new Set(rows.map(({ file_path }) => file_path))
  const untracked = groupBy(
    [...localHashes.keys()].filter((path) => !tracked.has(path)),
    (path) => localHashes.get(path)!,
  )
  for (const [hash, gone] of missing) {
    const found = untracked.get(hash)
    if (!found) continue
    if (gone.length > 1 || found.length > 1) {
      for (const { file_path } of gone) ambiguousDeletePaths.add(file_path)
      continue
    }
    const { file_path: oldPath, blob_id: blobId } = gone[0]!
    const pair = { oldPath, newPath: found[0]!, blobId, localHash: hash }
    const intentId = await renameIntentStore.addExternalRename(db, vaultId, pair)
    if (await move(db, vaultId, pair)) {
      migrated.push(pair)
      await renameIntentStore.remove(db, vaultId, [intentId])
    } else ambiguousDeletePaths.add(oldPath)
  }
}
