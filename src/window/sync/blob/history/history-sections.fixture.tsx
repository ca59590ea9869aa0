import { useState } from 'react'
import { type SyncActivityEntry, type SyncServiceClient, TransportError } from '#shared/sync/service/index.ts'
import { createFileMetadataCodec } from '#shared/sync/file-metadata.ts'
import { appStore } from '#core/workspace/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { syncCrypto } from '../../crypto/index.ts'
import screen from '../../screens/screens.module.css'
import { SyncActivityLog } from './sync-activity-log.tsx'
import { SyncTrashSection } from './sync-trash-section.tsx'
import { VersionHistorySection } from './version-lookup-section.tsx'

export interface SectionsFixtureProps {
  activity: Partial<SyncActivityEntry>[]
  /** Paths. Null stands for one that this vault key does not open. */
  trash: (string | null)[]
}

const KEY = new Uint8Array(32).fill(1)
const { encryptFileMetadata } = createFileMetadataCodec(syncCrypto)

/** The sections at the foot of the sync settings, for a folder with an activity log. */
export default function SectionsFixture({ activity, trash }: SectionsFixtureProps) {
  useState(() => {
    const binding = { localPath: appStore.getState().vaultPath!, remoteVaultId: 'cloud' }
    const listTrash = async () =>
      trash.map((path, index) => ({
        blobId: `blob-${index}`,
        encryptedMetadata: path === null ? new Uint8Array(40) : encryptFileMetadata(KEY, { path }),
        sizeBytes: 2048,
        deletedAt: Date.now() - 36 * 3_600_000,
      }))
    const restored = new Set<string>()
    const transport = {
      listTrash,
      async restoreFromTrash(blobId: string) {
        if (restored.has(blobId)) throw new TransportError('not in the trash', 'not_found')
      },
      /** The line breaks the first time. */
      async downloadBlob(blobId: string) {
        if (!restored.has(blobId) && restored.add(blobId)) throw new TransportError('no route', 'network')
        return { blobId, ciphertext: new Uint8Array(40), version: 3 }
      },
      uploadBlob: async () => ({ version: 4 }),
    }
    syncSessionStore.setState({
      session: { vaultKey: KEY } as never,
      vaultConnections: { [binding.localPath]: binding.remoteVaultId },
      syncHistoryBinding: binding,
      syncHistoryEntries: activity as SyncActivityEntry[],
      refreshSyncActivityHistory: async () => true,
      getSyncTransport: () => transport as unknown as SyncServiceClient,
    })
  })
  return (
    <main className={screen.page} style={{ maxWidth: 640, padding: 30, background: 'var(--paper)' }}>
      <h1>Sync</h1>
      <SyncTrashSection />
      <VersionHistorySection />
      <SyncActivityLog />
    </main>
  )
}
