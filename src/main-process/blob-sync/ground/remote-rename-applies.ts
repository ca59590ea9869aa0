import { randomUUID } from 'node:crypto'
import type { FolderRename } from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import { isSyncPath, movedWithRoot } from '../moved-path.ts'
import { changeStoredList, readPreference, vaultListKey } from '../stored-list.ts'

/** A rename that came from the cloud, noted before the local file is renamed. */
export interface RemoteRenameApply {
  id: string
  createdAt: number
  oldPath: string
  newPath: string
  blobId: string
  folderRename?: FolderRename
  /** Missing, with the five below, in notes of earlier versions. */
  expectedSourceExists?: boolean
  expectedSourceHash?: string | null
  expectedTargetExists?: boolean
  expectedTargetHash?: string | null
  desiredPostimageHash?: string
  remoteVersion?: number
}

class SyncRemoteRenameApplyCorruptionError extends Error {
  override readonly name = 'SyncRemoteRenameApplyCorruptionError'

  constructor() {
    super('Saved remote rename recovery data is invalid. Sync was stopped without changing it.')
  }
}

const keyOf = (remoteVaultId: string) => vaultListKey('remoteRenameApplies', remoteVaultId)

const isText = (value: unknown) => typeof value === 'string' && value !== ''
const isState = (exists: unknown, hash: unknown) => (exists === true ? isText(hash) : exists === false && hash === null)

function isFolderRename({ folderRename, oldPath, newPath }: RemoteRenameApply): boolean {
  if (folderRename === undefined) return true
  const { groupId, oldRoot, newRoot } = folderRename ?? {}
  if (!isText(groupId) || !isSyncPath(oldRoot) || !isSyncPath(newRoot) || oldRoot === newRoot) return false
  return oldPath !== oldRoot && movedWithRoot({ oldPath, newPath }, oldRoot, newRoot)
}

function isValid(value: unknown): value is RemoteRenameApply {
  if (typeof value !== 'object' || value === null) return false
  const apply = value as RemoteRenameApply
  const { id, createdAt, oldPath, newPath, blobId, desiredPostimageHash, remoteVersion } = apply
  const hasIdentity = isText(id) && typeof createdAt === 'number' && isText(blobId)
  if (!hasIdentity || !isSyncPath(oldPath) || !isSyncPath(newPath) || oldPath === newPath) return false
  if (!isFolderRename(apply)) return false
  const { expectedSourceExists, expectedSourceHash, expectedTargetExists, expectedTargetHash } = apply
  const evidence = [
    expectedSourceExists,
    expectedSourceHash,
    expectedTargetExists,
    expectedTargetHash,
    desiredPostimageHash,
    remoteVersion,
  ]
  if (evidence.every((field) => field === undefined)) return true
  return (
    isState(expectedSourceExists, expectedSourceHash) &&
    isState(expectedTargetExists, expectedTargetHash) &&
    isText(desiredPostimageHash) &&
    Number.isInteger(remoteVersion) &&
    remoteVersion! >= 0
  )
}

function parse(stored: string | null): RemoteRenameApply[] {
  let applies: unknown = []
  try {
    if (stored) applies = JSON.parse(stored)
  } catch {
    applies = null
  }
  if (!Array.isArray(applies) || !applies.every(isValid)) throw new SyncRemoteRenameApplyCorruptionError()
  return applies
}

export const remoteRenameApplies = {
  list: async (db: Scope, remoteVaultId: string): Promise<RemoteRenameApply[]> =>
    parse(await readPreference(db, keyOf(remoteVaultId))),

  async prepare(
    db: Scope,
    remoteVaultId: string,
    rename: Omit<RemoteRenameApply, 'id' | 'createdAt'>,
  ): Promise<RemoteRenameApply> {
    let apply: RemoteRenameApply = { id: randomUUID(), createdAt: Date.now(), ...rename }
    if (!isValid(JSON.parse(JSON.stringify(apply)))) throw new SyncRemoteRenameApplyCorruptionError()
    await changeStoredList(db, keyOf(remoteVaultId), parse, (applies) => {
      const stored = applies.find(
        ({ oldPath, newPath, blobId }) =>
          oldPath === apply.oldPath && newPath === apply.newPath && blobId === apply.blobId,
      )
      if (stored) apply = stored
      return stored ? applies : [...applies, apply]
    })
    return apply
  },

  remove: (db: Scope, remoteVaultId: string, ids: readonly string[]): Promise<void> =>
    changeStoredList(db, keyOf(remoteVaultId), parse, (applies) => applies.filter(({ id }) => !ids.includes(id))),
}
