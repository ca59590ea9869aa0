import { useEffect, useState } from 'react'
import { OnboardingStepLayout } from '#core/ui/first-run/index.ts'
import type { BindingEndpoint, RemoteVault } from '#shared/sync/service/index.ts'
import { syncSessionStore } from '#sync/account/index.ts'
import { ConnectionReviewFlow } from '#sync/blob/review/connection-review-flow.tsx'
import { hasPendingConnection } from './pending-connection.ts'
import {
  ConfirmEmailPanel,
  RemoteVaultPicker,
  SyncAuthForm,
  SyncingVaultPanel,
  VaultPasswordPanel,
  type AuthInput,
} from './sync-panels.tsx'

type SyncConnectPhase = 'auth' | 'confirmation' | 'vault-picker' | 'vault-password' | 'review' | 'syncing'

const NEW_VAULT = 'My Notes'
/** The last panel can be read for a moment. */
const DONE_AFTER = 1200

function firstPhase(): SyncConnectPhase {
  const { authStatus } = syncSessionStore.getState()
  if (hasPendingConnection()) return 'review'
  if (authStatus === 'confirmation_pending') return 'confirmation'
  return authStatus === 'logged_in' ? 'vault-picker' : 'auth'
}

function pendingVaultName(): string {
  const { pendingConnectionReview, connectionSetupStatus } = syncSessionStore.getState()
  const begun = connectionSetupStatus?.state === 'activated' ? null : connectionSetupStatus
  const setup = pendingConnectionReview?.setup ?? begun?.setup
  return setup?.remoteVaultName ?? NEW_VAULT
}

interface SyncConnectStepProps {
  onBack(): void
  /** Has a folder chosen and its connection previewed. Rejects with a text for the user. */
  onConnected(vaultId: string, vaultName: string): Promise<void>
  onDone(activation: BindingEndpoint): void
}

/** Signs in, unlocks a cloud vault and has it connected to a folder. */
export function SyncConnectStep({ onBack, onConnected, onDone }: SyncConnectStepProps) {
  const store = syncSessionStore()
  const { authStatus, errorMessage } = store
  const [phase, setPhase] = useState(firstPhase)
  const [input, setInput] = useState<AuthInput>({
    mode: 'login',
    email: '',
    password: '',
    confirmation: '',
    isPasswordShown: false,
  })
  const [isCreating, setCreating] = useState(false)
  const [vault, setVault] = useState<RemoteVault | null>(null)
  const [vaultPassword, setVaultPassword] = useState('')
  const [isVaultPasswordShown, setVaultPasswordShown] = useState(false)
  const [vaultError, setVaultError] = useState<string | null>(null)
  const [isUnlocking, setUnlocking] = useState(false)
  const [activation, setActivation] = useState<BindingEndpoint | null>(null)

  useEffect(() => {
    if (authStatus === 'logged_in') void syncSessionStore.getState().fetchVaults()
  }, [authStatus])
  useEffect(
    () =>
      syncSessionStore.subscribe((now, before) => {
        const next = now.authStatus !== before.authStatus || hasPendingConnection(now)
        if (next) setPhase((phase) => (phase === 'syncing' ? phase : firstPhase()))
      }),
    [],
  )
  useEffect(() => {
    if (!activation) return
    const timer = setTimeout(onDone, DONE_AFTER, activation)
    return () => clearTimeout(timer)
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [activation])

  function choose(chosen: RemoteVault) {
    setVault(chosen)
    setPhase('vault-password')
  }

  async function create() {
    setCreating(true)
    // A refusal leaves the user here, to try again.
    const created = await store.createRemoteVault(NEW_VAULT).catch(() => null)
    setCreating(false)
    if (created) choose(created)
  }

  async function openVault({ id, name }: RemoteVault) {
    setUnlocking(true)
    setVaultError(null)
    const isNew = !store.session?.wrappedVaultKey
    try {
      await (isNew ? store.doSetVaultPassword(vaultPassword) : store.unlockWithEncryptionPassword(vaultPassword))
    } catch {
      setVaultError('Wrong vault password. Please try again.')
      return setUnlocking(false)
    }
    try {
      await onConnected(id, name)
    } catch (error) {
      setVaultError(error instanceof Error ? error.message : 'Could not inspect the sync endpoints. Please try again.')
    }
    setUnlocking(false)
  }

  function goBack() {
    if (phase === 'vault-password') {
      setVaultPassword('')
      setVaultError(null)
      return setPhase('vault-picker')
    }
    if (phase === 'vault-picker') return setPhase('auth')
    store.cancelConfirmation()
    onBack()
  }

  function panel() {
    switch (phase) {
      case 'auth':
        return (
          <SyncAuthForm
            input={input}
            isBusy={authStatus === 'authenticating'}
            error={errorMessage}
            onChange={(change) => setInput({ ...input, ...change })}
            onSubmit={() =>
              void (input.mode === 'signup'
                ? store.doSignup(input.email, input.password)
                : store.doLogin(input.email, input.password))
            }
          />
        )
      case 'confirmation':
        return (
          <ConfirmEmailPanel
            email={store.pendingConfirmationEmail ?? input.email}
            error={errorMessage}
            onResend={() => void store.resendConfirmation()}
            onCheck={() => void store.checkConfirmation()}
          />
        )
      case 'vault-picker':
        return (
          <RemoteVaultPicker
            vaults={store.remoteVaults}
            isLoading={store.vaultsLoading}
            isCreating={isCreating}
            onPick={choose}
            onCreate={() => void create()}
          />
        )
      case 'vault-password':
        return (
          <VaultPasswordPanel
            isNew={!store.session?.wrappedVaultKey}
            vaultName={vault!.name}
            password={vaultPassword}
            isShown={isVaultPasswordShown}
            isBusy={isUnlocking}
            error={vaultError}
            onChange={setVaultPassword}
            onShow={setVaultPasswordShown}
            onSubmit={() => void openVault(vault!)}
          />
        )
      case 'review':
      case 'syncing':
        return <SyncingVaultPanel vaultName={vault?.name ?? pendingVaultName()} />
    }
  }

  return (
    <OnboardingStepLayout>
      {panel()}
      {phase !== 'review' && phase !== 'syncing' && (
        <button type="button" className="skip" onClick={goBack}>
          Back
        </button>
      )}
      {phase === 'review' && (
        <ConnectionReviewFlow
          onActivated={(binding) => {
            setActivation(binding)
            setPhase('syncing')
          }}
          onCanceled={() => setPhase('vault-picker')}
        />
      )}
    </OnboardingStepLayout>
  )
}
