import { useState } from 'react'
import type { SyncRunSuccess, SyncServiceClient } from '#shared/sync/service/index.ts'
import { createFileMetadataCodec } from '#shared/sync/file-metadata.ts'
import { syncSessionStore } from '../../account/index.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { VersionHistoryPanel } from './version-history-panel.tsx'

export interface HistoryFixtureProps {
  text: string
  /** The revisions, the newest first. A number stands for bytes that are no text. */
  revisions: (string | number)[]
  /** Whether a run gets the current text to the service. */
  canSync?: boolean
}

const KEY = new Uint8Array(32).fill(1)
const { encryptFileMetadata } = createFileMetadataCodec(syncCrypto)

const SYNCED = {
  ok: true,
  pull: { failed: [] },
  push: { failed: [] },
  eligibility: { local: { skipped: [], incompleteSubtrees: [] }, deletionInferenceBlocked: [] },
} as unknown as SyncRunSuccess

/** The panel over a note whose text is shown below it. */
export default function HistoryFixture({ text, revisions, canSync = true }: HistoryFixtureProps) {
  const [note, setNote] = useState(text)
  const [isOpen, setOpen] = useState(true)
  useState(() => {
    const contents = revisions.map((revision) =>
      typeof revision === 'string' ? new TextEncoder().encode(revision) : Uint8Array.of(revision),
    )
    const path = '/Garden.md'
    const listVersions = async (blobId: string) =>
      contents.map(({ length: sizeBytes }, index) => ({
        blobId,
        version: contents.length - index,
        encryptedMetadata: encryptFileMetadata(KEY, { path }),
        sizeBytes,
        createdAt: Date.UTC(2026, 4, 20 - index, 9, 30),
      }))
    const downloadVersion = async (blobId: string, version: number) => ({
      blobId,
      version,
      ciphertext: syncCrypto.sealEnvelope(
        syncCrypto.deriveLegacyFileKey(KEY, path),
        contents[contents.length - version]!,
      ),
    })
    syncSessionStore.setState({
      session: { vaultKey: KEY } as never,
      getSyncTransport: () => ({ listVersions, downloadVersion }) as unknown as SyncServiceClient,
      // Without a connected folder, a run ends without a result.
      runSync: async () => void (canSync && syncSessionStore.setState({ lastSyncResult: { ...SYNCED } })),
    })
  })
  return (
    <main style={{ padding: 30 }}>
      {isOpen && (
        <VersionHistoryPanel
          notePath="/vault/Garden.md"
          noteTitle="Garden"
          currentContent={note}
          onSave={async () => true}
          write={async (_path, restored) => setNote(restored)}
          onClose={() => setOpen(false)}
        />
      )}
      <pre data-testid="note">{note}</pre>
    </main>
  )
}
