import { useState } from 'react'
import type { DeletionDecisionGroup } from '#shared/sync/service/index.ts'
import type { SyncSessionStore } from '../../account/session-actions.ts'
import { syncSessionStore } from '../../account/index.ts'
import { RecoveryReviews } from '../../screens/recovery-reviews.tsx'
import { SyncSection } from './sync-section.tsx'

const KEY = new Uint8Array(32)
const SESSION = {
  email: 'ada@example.com',
  userId: 'ada',
  sessionToken: 'token',
  vaultKey: KEY,
  wrappedVaultKey: KEY,
}

/** Asks the service or the main process for more than a test shows. */
const QUIET: (keyof SyncSessionStore)[] = [
  'fetchAccount',
  'fetchVaults',
  'refreshDeletionDecisions',
  'refreshConflicts',
  'refreshPendingConnection',
  'refreshSyncActivityHistory',
]

/** The settings over a state of the account. What they ask of the store is listed below; `rejects` names what fails. */
export default function SyncSectionFixture({ state = {}, rejects = {} }: SyncSectionFixtureProps) {
  const [asked, setAsked] = useState<string[]>([])
  useState(() => {
    const record =
      (name: string) =>
      async (...given: unknown[]) => {
        setAsked((lines) => [...lines, `${name} ${JSON.stringify(given)}`])
        if (rejects[name]) throw new Error(rejects[name])
      }
    const store = syncSessionStore.getState() as unknown as Record<string, unknown>
    const recorded = Object.keys(store).filter((name) =>
      /^(connectTo|createRemote|deleteRemote|manualPull|cancel|resume|setSyncP|disconnect|doSet|unlock|resolve|load|confirm|preview|recover|clearC)/.test(
        name,
      ),
    )
    syncSessionStore.setState({
      serviceOrigin: 'https://sync.example',
      authStatus: 'logged_in',
      session: SESSION as never,
      syncLifecycleHydrated: true,
      browserOnline: true,
      wsConnectionState: 'connected',
      ...Object.fromEntries(recorded.map((name) => [name, record(name)])),
      ...Object.fromEntries(QUIET.map((name) => [name, async () => {}])),
      async resolveDeletionDecision(group: DeletionDecisionGroup, resolution: string) {
        await record('resolveDeletionDecision')(resolution, group.paths)
        const paths = syncSessionStore
          .getState()
          .pendingDeletionDecisions.flatMap((known) => known.paths.filter((path) => !group.paths.includes(path)))
        syncSessionStore.setState({ pendingDeletionDecisions: [{ ...group, paths, pathCount: paths.length }] })
      },
      ...state,
    })
  })
  return (
    <main style={{ maxWidth: 640, padding: 30, background: 'var(--paper)' }}>
      <RecoveryReviews />
      <SyncSection onGoToAccount={() => setAsked((lines) => [...lines, 'account'])} />
      <output style={{ display: 'none' }}>{asked.join('\n')}</output>
    </main>
  )
}

export interface SyncSectionFixtureProps {
  state?: object
  /** What an action of the store fails with, by its name. */
  rejects?: Record<string, string>
}
