import { DAY_MS } from '#shared/paths/index.ts'
import type { Scope } from '../../database/types.ts'
import { changeStoredList, readPreference, vaultListKey } from '../stored-list.ts'

interface UnaskedDeletion {
  blobId: string
  at: number
}

const keyOf = (remoteVaultId: string) => vaultListKey('unasked_deletions', remoteVaultId)

function parse(stored: string | null): UnaskedDeletion[] {
  const isOfToday = ({ at }: UnaskedDeletion) => Math.abs(Date.now() - at) < DAY_MS
  return (JSON.parse(stored || '[]') as UnaskedDeletion[]).filter(isOfToday)
}

/**
 * The files that the cloud has deleted here within a day, and nobody was asked about. Otherwise a service could empty a
 * vault by many runs that delete a few files each.
 */
export const unaskedDeletions = {
  blobIds: async (db: Scope, remoteVaultId: string): Promise<string[]> =>
    parse(await readPreference(db, keyOf(remoteVaultId))).map(({ blobId }) => blobId),

  add: (db: Scope, remoteVaultId: string, blobIds: readonly string[]): Promise<void> =>
    changeStoredList(db, keyOf(remoteVaultId), parse, (known) => [
      ...known.filter(({ blobId }) => !blobIds.includes(blobId)),
      ...blobIds.map((blobId) => ({ blobId, at: Date.now() })),
    ]),
}
