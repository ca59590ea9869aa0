import { getPlatformPort } from '#core/platform/index.ts'
import { createNoteFile } from '#core/note-files/new-files.ts'
import { getRuntimeAdapters } from '#core/runtime/index.ts'
import { notesController } from '#core/notes/index.ts'
import { StoredText } from '#shared/notes/index.ts'
import { toAbsoluteVaultPath } from '#shared/paths/index.ts'
import { syncErrorText } from '#shared/sync/service/index.ts'
import { openVaultPath } from '../../account/open-vault.ts'
import { syncSessionStore } from '../../account/index.ts'
import { preserveCurrentVersion } from './preserve-current-version.ts'
import { loadVersionContent, loadVersions } from './version-history-service.ts'
import { type VersionHistoryItem, versionHistoryStore } from './version-history-store.ts'

/** Puts the text of a revision in the place of what the file holds. Rejects when it is not saved. */
export type VersionWriter = (path: string, text: string) => Promise<void>

const set = versionHistoryStore.setState
const vaultKey = () => syncSessionStore.getState().session?.vaultKey
const client = () => syncSessionStore.getState().getSyncTransport()

const writeToVault: VersionWriter = async (path, text) => {
  const port = getPlatformPort<{ writeFile: VersionWriter }>('versionHistory')
  if (port) return port.writeFile(path, text)
  const { fs } = getRuntimeAdapters()
  if (await createNoteFile(fs, path, text)) return
  await notesController.rewriteAsAct(path, () => new StoredText(text).text)
}

/**
 * Runs an action on a version and shows the version as busy. If the action fails, the store's `errorMessage` is set.
 */
async function withVersion<Result>(
  { version }: VersionHistoryItem,
  failure: string,
  work: (key: Uint8Array) => Promise<Result>,
): Promise<Result | null> {
  const key = vaultKey()
  if (!key) return null
  set({ busyVersion: version, errorMessage: null })
  try {
    return await work(key)
  } catch (error) {
    set({ errorMessage: syncErrorText(error) || failure })
    return null
  } finally {
    set({ busyVersion: null })
  }
}

export const versionHistoryController = {
  async loadVersions(blobId: string): Promise<void> {
    const key = vaultKey()
    if (!key) return set({ status: 'error', errorMessage: 'not signed in' })
    set({ status: 'loading', errorMessage: null, currentBlobId: blobId })
    const isCurrent = () => versionHistoryStore.getState().currentBlobId === blobId
    try {
      const items = await loadVersions(client(), key, blobId)
      if (isCurrent()) set({ status: 'loaded', items, errorMessage: null })
    } catch (error) {
      if (isCurrent()) set({ status: 'error', errorMessage: syncErrorText(error) || 'failed to load versions' })
    }
  },

  loadVersionContent: (item: VersionHistoryItem): Promise<string | null> =>
    withVersion(item, 'failed to load version', (key) => loadVersionContent(client(), key, item)),

  /**
   * Restores a version, once the service has the file's current text. Returns false if nothing was restored, and the
   * store contains the reason.
   */
  async restoreVersion(item: VersionHistoryItem, path: string, write: VersionWriter = writeToVault): Promise<boolean> {
    const isRestored = await withVersion(item, 'restore failed', async (key) => {
      const text = await loadVersionContent(client(), key, item)
      await preserveCurrentVersion(path)
      await write(path, text)
      await syncSessionStore.getState().runSync()
      return true
    })
    return isRestored ?? false
  },

  /** To the place that the file had in the open vault. */
  async restoreInPlace(item: VersionHistoryItem): Promise<boolean> {
    const vaultPath = openVaultPath()
    try {
      if (!vaultPath) throw new Error('No vault selected')
      return await versionHistoryController.restoreVersion(item, toAbsoluteVaultPath(vaultPath, item.path))
    } catch (error) {
      set({ errorMessage: syncErrorText(error) || 'restore failed' })
      return false
    }
  },
}
