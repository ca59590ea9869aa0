import { useState } from 'react'
import { OnboardingStepHeader } from '#core/ui/first-run/index.ts'
import { syncSessionStore } from '#sync/account/index.ts'
import { FirstRunGround } from '../first-run-ground.tsx'
import { SyncConnectStep } from './sync-connect-step.tsx'

const GARDEN = { id: 'vault-1', name: 'Garden', fileCount: 1, sizeBytes: 10, createdAt: 0 }
const SETUP = {
  id: 'setup-1',
  mode: 'separate_folder',
  localPath: '/vault',
  remoteVaultId: 'vault-1',
  remoteVaultName: 'Garden',
  stage: 'recovery_required',
}

/** The step over a signed-in account that has a cloud vault, and perhaps a first sync that was cut off. */
export default function SyncConnectFixture({ isPending }: { isPending: boolean }) {
  const [log, setLog] = useState<string[]>([])
  const tell = (line: string) => setLog((lines) => [...lines, line])
  useState(() => {
    syncSessionStore.setState({
      authStatus: 'logged_in',
      remoteVaults: [GARDEN] as never,
      fetchVaults: async () => {},
      refreshPendingConnection: async () => true,
      unlockWithEncryptionPassword: async (password) => {
        if (password !== 'nine green lanterns') throw new Error('wrong')
      },
      session: { wrappedVaultKey: new Uint8Array(60) } as never,
      connectionSetupStatus: isPending
        ? ({ state: 'recovery_required', setup: SETUP, message: 'The first sync was interrupted.' } as never)
        : null,
      async recoverPendingConnection(action) {
        tell(action)
        const counts = { downloaded: 1 }
        const connectionCompletion = { state: 'activated', setupId: 'setup-1', localPath: '/vault', counts } as never
        syncSessionStore.setState({ connectionSetupStatus: null, connectionCompletion })
      },
      clearConnectionCompletion: async () => syncSessionStore.setState({ connectionCompletion: null }),
    })
  })
  return (
    <FirstRunGround mode="dark">
      <OnboardingStepHeader label="02 · Connect" progress={50} />
      <main>
        <SyncConnectStep
          onBack={() => tell('back')}
          onConnected={async () => {
            throw new Error('Choose a folder before connecting sync.')
          }}
          onDone={({ localPath }) => tell(`done ${localPath}`)}
        />
        <output>{log.join()}</output>
      </main>
    </FirstRunGround>
  )
}
