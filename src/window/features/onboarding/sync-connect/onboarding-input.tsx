import type { IconShape } from '#core/ui/index.ts'
import { Icon } from '#core/ui/index.ts'

interface OnboardingInputProps {
  type: 'email' | 'password' | 'text'
  placeholder: string
  value: string
  onChange(text: string): void
  icon?: IconShape
  /** A password that the user wants to read. */
  isShown?: boolean
}

const AUTOFILL = { email: 'email', password: 'current-password', text: 'off' }

export const OnboardingInput = ({ type, placeholder, value, onChange, icon, isShown }: OnboardingInputProps) => (
  <label className="onboarding-input">
    {icon && <Icon of={icon} />}
    <input
      type={isShown ? 'text' : type}
      aria-label={placeholder}
      placeholder={placeholder}
      autoComplete={AUTOFILL[type]}
      spellCheck={false}
      value={value}
      onChange={(event) => onChange(event.target.value)}
    />
  </label>
)
