import { useState } from 'react'
import { syncSessionStore } from '../../account/index.ts'
import { foundationSync } from '../../engine/control/foundation-sync.ts'
import { foundationSyncStore, type FoundationSyncStatus } from '../../engine/control/foundation-sync-store.ts'
import { FoundationSyncPanel } from './foundation-sync-panel.tsx'

export interface PanelFixtureProps {
  status: Partial<FoundationSyncStatus>
  session?: 'signed-out' | 'locked' | 'new' | 'open'
  /** The text of the version previews, by version. */
  texts?: Record<string, string>
}

const KEY = new Uint8Array(32)
const SESSIONS = {
  'signed-out': null,
  locked: { vaultKey: null, wrappedVaultKey: KEY },
  new: { vaultKey: null, wrappedVaultKey: null },
  open: { vaultKey: KEY, wrappedVaultKey: KEY },
}

/** The panel over a state of the engine; what it asks of the engine is listed below. */
export default function PanelFixture({ status, session = 'open', texts = {} }: PanelFixtureProps) {
  const [asked, setAsked] = useState<string[]>([])
  useState(() => {
    const { reviews = [] } = status
    for (const version of reviews.flatMap(({ versions }) => versions))
      if (texts[version.id] !== undefined) version.plaintext = new TextEncoder().encode(texts[version.id])
    foundationSyncStore.setState({ state: 'synced', ...status })
    syncSessionStore.setState({
      serviceOrigin: 'https://sync.example',
      session: SESSIONS[session] as never,
      // Deriving the key takes its time.
      unlockWithEncryptionPassword: () => new Promise(() => {}),
    })
    for (const name of Object.keys(foundationSync) as (keyof typeof foundationSync)[])
      foundationSync[name] = async (...given: unknown[]) =>
        setAsked((lines) => [
          ...lines,
          `${name} ${JSON.stringify(given.filter((one) => !reviews.includes(one as never)))}`,
        ])
  })
  return (
    <main style={{ maxWidth: 640, padding: 30, background: 'var(--paper)' }}>
      <h1>Sync</h1>
      <FoundationSyncPanel />
      <output style={{ display: 'none' }}>{asked.join('\n')}</output>
    </main>
  )
}
