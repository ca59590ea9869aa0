import { trackEvent } from '#core/telemetry/index.ts'
import { syncErrorText, type SyncServiceClient, type TrashEntry, TransportError } from '#shared/sync/service/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { decryptFileMetadata, encryptFileMetadata, syncCrypto } from '../../crypto/index.ts'
import { type SyncTrashItem, type SyncTrashState, syncTrashStore } from './sync-trash-store.ts'

const ALL = '__all__'

function openEntries(vaultKey: Uint8Array, entries: TrashEntry[]): Pick<SyncTrashState, 'items' | 'undecryptable'> {
  const items: SyncTrashState['items'] = []
  const undecryptable: SyncTrashState['undecryptable'] = []
  for (const { blobId, encryptedMetadata, sizeBytes, deletedAt } of entries) {
    try {
      const metadata = decryptFileMetadata(vaultKey, encryptedMetadata)
      items.push({ blobId, path: metadata.path, metadata, sizeBytes, deletedAt })
    } catch (error) {
      undecryptable.push({ blobId, reason: syncErrorText(error) || 'decrypt failed' })
    }
  }
  return { items, undecryptable }
}

const account = syncSessionStore.getState
const set = (change: Partial<SyncTrashState>) => syncTrashStore.setState(change)

async function busy<Result>(
  busyId: string,
  failure: string,
  act: (client: SyncServiceClient) => Promise<Result>,
): Promise<Result | null> {
  set({ busyId, errorMessage: null })
  try {
    return await act(account().getSyncTransport())
  } catch (error) {
    set({ errorMessage: syncErrorText(error) || failure })
    return null
  } finally {
    set({ busyId: null })
  }
}
const drop = (blobId: string) =>
  set({ items: syncTrashStore.getState().items.filter((item) => item.blobId !== blobId) })

/** Files that the full storage refused fit in now. */
function sendRefused() {
  void account().fetchAccount()
  account().scheduleAutoSync('push-mutation')
}

/**
 * Gives a file a new seal. The devices that know of its deletion take no version that they had before, since the service
 * alone must not bring back what the user has deleted.
 */
async function sendAnew({ blobId, path, metadata }: SyncTrashItem): Promise<void> {
  const { session, remoteVaults, getSyncTransport } = account()
  const vaultKey = session!.vaultKey!
  const { ciphertext, version } = await getSyncTransport().downloadBlob(blobId)
  const sealed = encryptFileMetadata(vaultKey, metadata)
  const fingerprint = syncCrypto.computePathFingerprint(vaultKey, path)
  // The trash is the account's, and doesn't say which cloud vault a file belongs to.
  let failure: unknown
  for (const vaultId of [undefined, ...remoteVaults.map(({ id }) => id)]) {
    try {
      await getSyncTransport(vaultId).uploadBlob(blobId, ciphertext, sealed, version, undefined, fingerprint)
      return
    } catch (error) {
      failure = error
    }
  }
  // Back into the trash, where the user finds it.
  await getSyncTransport()
    .deleteBlob(blobId, version)
    .catch(() => {})
  throw failure
}

/** If an action fails, the store's `errorMessage` is set. */
export const syncTrashFacade = {
  async load(): Promise<void> {
    const { session, getSyncTransport } = account()
    if (!session?.vaultKey) return set({ status: 'error', errorMessage: 'not signed in' })
    set({ status: 'loading', errorMessage: null })
    try {
      const opened = openEntries(session.vaultKey, await getSyncTransport().listTrash())
      set({ status: 'loaded', ...opened })
      trackEvent('sync_trash_viewed', { count: opened.items.length })
    } catch (error) {
      set({ status: 'error', errorMessage: syncErrorText(error) || 'failed to load trash' })
    }
  },

  /** The note comes back with the sync that follows. */
  async restore(blobId: string): Promise<boolean> {
    const isRestored = await busy(blobId, 'restore failed', async (client) => {
      const item = syncTrashStore.getState().items.find((known) => known.blobId === blobId)
      if (!item) return false
      await client.restoreFromTrash(blobId).catch((error: unknown) => {
        // The line broke after this step the last time.
        if (!(error instanceof TransportError && error.code === 'not_found')) throw error
      })
      await sendAnew(item)
      return true
    })
    if (!isRestored) return false
    drop(blobId)
    trackEvent('sync_trash_restored', { count: 1 })
    void account().runSync()
    return true
  },

  async hardDelete(blobId: string): Promise<boolean> {
    const isDeleted = await busy(blobId, 'permanent delete failed', async (client) => {
      await client.hardDeleteFromTrash(blobId)
      return true
    })
    if (!isDeleted) return false
    drop(blobId)
    sendRefused()
    return true
  },

  async emptyAll() {
    const answer = await busy(ALL, 'empty trash failed', (client) => client.emptyTrash())
    if (!answer) return null
    set({ items: [], undecryptable: [] })
    sendRefused()
    const freed_mb = Math.round((answer.freedBytes / 1024 ** 2) * 100) / 100
    trackEvent('sync_trash_emptied', { count: answer.purged, freed_mb })
    return answer
  },
}
