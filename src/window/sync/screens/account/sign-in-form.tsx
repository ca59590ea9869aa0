import { Button, Segments, TextField } from '#core/ui/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { LabeledField } from '../labeled-field.tsx'
import { Busy, ErrorNotice } from '../notices.tsx'
import { PasswordField } from '../password-field.tsx'
import styles from '../screens.module.css'

export const SAMPLE_EMAIL = 'you@example.com'

export interface SignInInput {
  mode: 'login' | 'signup'
  email: string
  password: string
  isPasswordShown: boolean
  confirmation: string
}

export const emptySignIn = (email = ''): SignInInput => ({
  mode: 'login',
  email,
  password: '',
  isPasswordShown: false,
  confirmation: '',
})

const MODES = [
  { value: 'login', label: 'Log in' },
  { value: 'signup', label: 'Sign up' },
] as const

interface SignInFormProps {
  input: SignInInput
  onChange(change: Partial<SignInInput>): void
  onForgot(): void
}

export function SignInForm({ input, onChange, onForgot }: SignInFormProps) {
  const { mode, email, password, isPasswordShown, confirmation } = input
  const { authStatus, errorMessage, doLogin, doSignup } = syncSessionStore()
  const isSignup = mode === 'signup'
  const isDifferent = isSignup && confirmation !== '' && confirmation !== password
  const isBusy = authStatus === 'authenticating'
  const isIncomplete = !email || !password || (isSignup && !confirmation)
  const autoComplete = isSignup ? 'new-password' : 'current-password'

  function submit() {
    if (!isSignup) void doLogin(email, password)
    else if (password === confirmation) void doSignup(email, password)
  }

  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        event.preventDefault()
        submit()
      }}
    >
      <Segments
        label="Account"
        value={mode}
        choices={MODES}
        onChange={(next) => onChange(next === 'login' ? { mode: next, confirmation: '' } : { mode: next })}
      />
      <LabeledField label="Email">
        <TextField
          type="email"
          label="Email"
          placeholder={SAMPLE_EMAIL}
          autoComplete="email"
          required
          value={email}
          onChange={(value) => onChange({ email: value })}
        />
      </LabeledField>
      <LabeledField label="Password">
        <PasswordField
          label="Password"
          placeholder="Password"
          autoComplete={autoComplete}
          required
          minLength={8}
          isShown={isPasswordShown}
          onShow={(shown) => onChange({ isPasswordShown: shown })}
          value={password}
          onChange={(value) => onChange({ password: value })}
        />
      </LabeledField>
      {isSignup ? (
        <LabeledField label="Confirm password">
          <PasswordField
            isShown={false}
            label="Confirm password"
            placeholder="Confirm password"
            autoComplete={autoComplete}
            required
            minLength={8}
            error={isDifferent ? "Passwords don't match." : undefined}
            value={confirmation}
            onChange={(value) => onChange({ confirmation: value })}
          />
        </LabeledField>
      ) : (
        <Button kind="plain" className={styles.forgot} onClick={onForgot}>
          Forgot password?
        </Button>
      )}
      <ErrorNotice text={errorMessage} />
      <div className={styles.actions}>
        <Button kind="main" type="submit" disabled={isBusy || isIncomplete || isDifferent}>
          {isBusy ? (
            <Busy>{isSignup ? 'Securely creating account...' : 'Securely signing you in...'}</Busy>
          ) : isSignup ? (
            'Create account'
          ) : (
            'Sign in'
          )}
        </Button>
      </div>
    </form>
  )
}
