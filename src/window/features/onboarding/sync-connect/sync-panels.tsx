import { Lock, Mail } from 'lucide-react'
import type { ReactNode } from 'react'
import { OnboardingButton, OnboardingHeading } from '#core/ui/first-run/index.ts'
import { Spinner } from '#core/ui/index.ts'
import type { RemoteVault } from '#shared/sync/service/index.ts'
import { OnboardingInput } from './onboarding-input.tsx'

const SHORTEST_PASSWORD = 8

interface FormProps {
  isDisabled: boolean
  onSubmit(): void
  /** The button's text. */
  action: ReactNode
  children: ReactNode
}

const Form = ({ isDisabled, onSubmit, action, children }: FormProps) => (
  <form
    className="onboarding-form"
    onSubmit={(event) => {
      event.preventDefault()
      if (!isDisabled) onSubmit()
    }}
  >
    {children}
    {/* For the Enter key. */}
    <input type="submit" hidden />
    <OnboardingButton disabled={isDisabled} onClick={onSubmit}>
      {action}
    </OnboardingButton>
  </form>
)

const Problem = ({ text }: { text: string | null }) => text && <p role="alert">{text}</p>

const ShowPassword = ({ isShown, onShow }: { isShown: boolean; onShow(isShown: boolean): void }) => (
  <button type="button" className="link" aria-pressed={isShown} onClick={() => onShow(!isShown)}>
    {isShown ? 'Hide password' : 'Show password'}
  </button>
)

export interface AuthInput {
  mode: 'login' | 'signup'
  email: string
  password: string
  confirmation: string
  isPasswordShown: boolean
}

interface SyncAuthFormProps {
  input: AuthInput
  isBusy: boolean
  error: string | null
  onChange(change: Partial<AuthInput>): void
  onSubmit(): void
}

export function SyncAuthForm({ input, isBusy, error, onChange, onSubmit }: SyncAuthFormProps) {
  const { mode, email, password, confirmation, isPasswordShown } = input
  const isSignup = mode === 'signup'
  const isDifferent = isSignup && confirmation !== '' && confirmation !== password
  const isDisabled =
    isBusy || !email || password.length < SHORTEST_PASSWORD || isDifferent || (isSignup && !confirmation)
  const action = isSignup ? 'Create account' : 'Sign in'
  return (
    <>
      <OnboardingHeading
        title="Connect to your vault"
        text={isSignup ? 'Create an account to sync across devices.' : 'Sign in to sync across devices.'}
      />
      <Form
        isDisabled={isDisabled}
        onSubmit={onSubmit}
        action={
          isBusy ? (
            <>
              <Spinner /> Connecting...
            </>
          ) : (
            action
          )
        }
      >
        <OnboardingInput
          type="email"
          placeholder="Email"
          icon={Mail}
          value={email}
          onChange={(value) => onChange({ email: value })}
        />
        <OnboardingInput
          type="password"
          placeholder="Password"
          isShown={isPasswordShown}
          value={password}
          onChange={(value) => onChange({ password: value })}
        />
        {isSignup && (
          <OnboardingInput
            type="password"
            placeholder="Confirm password"
            isShown={isPasswordShown}
            value={confirmation}
            onChange={(value) => onChange({ confirmation: value })}
          />
        )}
        <ShowPassword isShown={isPasswordShown} onShow={(shown) => onChange({ isPasswordShown: shown })} />
        <Problem text={isDifferent ? "Passwords don't match" : error} />
      </Form>
      <p>
        {isSignup ? 'Already have an account? ' : "Don't have an account? "}
        <button type="button" className="link" onClick={() => onChange({ mode: isSignup ? 'login' : 'signup' })}>
          {isSignup ? 'Sign in' : 'Sign up'}
        </button>
      </p>
      <small>Your password protects your encryption key. It cannot be recovered.</small>
    </>
  )
}

interface ConfirmEmailPanelProps {
  email: string
  error: string | null
  onResend(): void
  onCheck(): void
}

export const ConfirmEmailPanel = ({ email, error, onResend, onCheck }: ConfirmEmailPanelProps) => (
  <>
    <OnboardingHeading title="Check your inbox" text={`Open the link sent to ${email}, then return here.`} />
    <Problem text={error} />
    <div className="step-actions">
      <OnboardingButton onClick={onCheck}>I've confirmed my email</OnboardingButton>
      <button type="button" className="skip" onClick={onResend}>
        Resend email
      </button>
    </div>
  </>
)

interface RemoteVaultPickerProps {
  vaults: RemoteVault[]
  isLoading: boolean
  isCreating: boolean
  onPick(vault: RemoteVault): void
  onCreate(): void
}

export function RemoteVaultPicker({ vaults, isLoading, isCreating, onPick, onCreate }: RemoteVaultPickerProps) {
  if (isLoading)
    return (
      <p role="status">
        <Spinner /> Loading your vaults...
      </p>
    )
  if (!vaults.length)
    return (
      <>
        <OnboardingHeading title="No vaults yet" text="Create a vault to start syncing." />
        <div className="step-actions">
          <OnboardingButton disabled={isCreating} onClick={onCreate}>
            {isCreating ? 'Creating...' : 'Create vault'}
          </OnboardingButton>
        </div>
      </>
    )
  return (
    <>
      <OnboardingHeading title="Choose a vault" text="Choose one to sync to this device." />
      <ul className="onboarding-vaults">
        {vaults.map((vault) => (
          <li key={vault.id}>
            <button type="button" onClick={() => onPick(vault)}>
              <b>{vault.name}</b>
              <span>
                {vault.fileCount} {vault.fileCount === 1 ? 'file' : 'files'}
              </span>
            </button>
          </li>
        ))}
      </ul>
    </>
  )
}

interface VaultPasswordPanelProps {
  /** The account has no vault password yet. */
  isNew: boolean
  vaultName: string
  password: string
  isShown: boolean
  isBusy: boolean
  error: string | null
  onChange(password: string): void
  onShow(isShown: boolean): void
  onSubmit(): void
}

export function VaultPasswordPanel(props: VaultPasswordPanelProps) {
  const { isNew, vaultName, password, isShown, isBusy, error, onChange, onShow, onSubmit } = props
  return (
    <>
      <OnboardingHeading
        title={isNew ? 'Set vault password' : 'Unlock your vault'}
        text={isNew ? `Encrypt "${vaultName}" end to end.` : `Enter the password for "${vaultName}".`}
      />
      <Form
        isDisabled={isBusy || password.length < SHORTEST_PASSWORD}
        onSubmit={onSubmit}
        action={
          isBusy ? (
            <>
              <Spinner /> Unlocking...
            </>
          ) : isNew ? (
            'Set password & sync'
          ) : (
            'Unlock & sync'
          )
        }
      >
        <OnboardingInput
          type="password"
          placeholder="Vault password"
          icon={Lock}
          isShown={isShown}
          value={password}
          onChange={onChange}
        />
        <ShowPassword isShown={isShown} onShow={onShow} />
        <small>
          {isNew
            ? 'Use your account password or choose a different one.'
            : 'This may differ from your account password.'}
        </small>
        <Problem text={error} />
      </Form>
    </>
  )
}

export const SyncingVaultPanel = ({ vaultName }: { vaultName: string }) => (
  <div role="status">
    <OnboardingHeading title="Syncing your vault" text={`Downloading "${vaultName}" to this device...`} />
  </div>
)
