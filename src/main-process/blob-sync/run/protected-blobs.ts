import { DAY_MS } from '#shared/paths/index.ts'
import type { BlobTransport } from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import { changeStoredList, readPreference, vaultListKey } from '../stored-list.ts'
import { failureCodeOf, throwIfCanceled } from './failure-code.ts'

interface ProtectedBlob {
  blobId: string
  at: number
}

/** The service deletes what has been in its trash for this long. */
const TRASH_DAYS = 15

const keyOf = (remoteVaultId: string) => vaultListKey('protectedBlobs', remoteVaultId)

const parse = (stored: string | null): ProtectedBlob[] =>
  (JSON.parse(stored || '[]') as ProtectedBlob[]).filter(({ at }) => Date.now() - at < TRASH_DAYS * DAY_MS)

/** The readable forms of protected notes. The service's trash would give them back without the password. */
export const protectedBlobs = {
  /** Call this before the blobs are deleted, so that a crash in between leaves nothing in the trash. */
  async add(db: Scope, remoteVaultId: string, blobIds: readonly string[]): Promise<void> {
    if (blobIds.length === 0) return
    const added = blobIds.map((blobId) => ({ blobId, at: Date.now() }))
    await changeStoredList(db, keyOf(remoteVaultId), parse, (blobs) => [...blobs, ...added])
  },

  /** Deletes them for good, except those that are still in use. After a failure the next run tries again. */
  async erase(db: Scope, remoteVaultId: string, client: BlobTransport, signal?: AbortSignal): Promise<void> {
    const blobIds = parse(await readPreference(db, keyOf(remoteVaultId))).map(({ blobId }) => blobId)
    if (blobIds.length === 0) return
    const rows = await db.query<{ blob_id: string }>(
      'SELECT blob_id FROM sync_state WHERE vault_id = ? AND blob_id IN (SELECT value FROM json_each(?))',
      [remoteVaultId, JSON.stringify(blobIds)],
    )
    const used = new Set(rows.map(({ blob_id }) => blob_id))
    const erased = new Set<string>()
    for (const blobId of blobIds) {
      if (used.has(blobId)) continue
      try {
        await client.hardDeleteFromTrash(blobId, signal)
      } catch (error) {
        throwIfCanceled(signal)
        const code = failureCodeOf(error)
        if (code !== 'not_found') {
          console.warn(`[sync] vault ${remoteVaultId}: a protected note stays in the trash for now (${code})`)
          break
        }
      }
      erased.add(blobId)
    }
    await changeStoredList(db, keyOf(remoteVaultId), parse, (blobs) =>
      blobs.filter(({ blobId }) => !erased.has(blobId)),
    )
  },
}
