import { useState } from 'react'
import { OnboardingStepHeader } from '#core/ui/first-run/index.ts'
import { syncSessionStore } from '#sync/account/index.ts'
import { FirstRunGround } from '../first-run-ground.tsx'
import { SyncConnectStep } from './sync-connect-step.tsx'

const GARDEN = { id: 'vault-1', name: 'Garden', fileCount: 1, sizeBytes: 10, createdAt: 0 }
const SETUP = { id: 'setup-1', mode: 'separate_folder', localPath: '/notes', remoteVaultId: 'vault-1' } as const

/** The step over a signed-in account that has a cloud vault; `Finish` plays the review dialog. */
export default function SyncConnectFixture({ isPending }: { isPending: boolean }) {
  const [log, setLog] = useState<string[]>([])
  const tell = (line: string) => setLog((lines) => [...lines, line])
  useState(() => {
    const review = { setup: { ...SETUP, remoteVaultName: 'Garden', stage: 'review' } }
    syncSessionStore.setState({
      authStatus: 'logged_in',
      remoteVaults: [GARDEN] as never,
      fetchVaults: async () => {},
      unlockWithEncryptionPassword: async (password) => {
        if (password !== 'nine green lanterns') throw new Error('wrong')
      },
      session: { wrappedVaultKey: new Uint8Array(60) } as never,
      pendingConnectionReview: isPending ? (review as never) : null,
    })
  })
  const finish = () =>
    syncSessionStore.setState({
      pendingConnectionReview: null,
      connectionCompletion: {
        state: 'activated',
        setupId: 'setup-1',
        localPath: '/notes',
        remoteVaultId: 'vault-1',
      } as never,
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
        <button type="button" onClick={finish}>
          Finish
        </button>
        <output>{log.join()}</output>
      </main>
    </FirstRunGround>
  )
}
