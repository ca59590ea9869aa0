import { useEffect, type CSSProperties, type ReactNode } from 'react'
import { useIsMobile } from '../breakpoints.ts'
import { hapticLight } from '../../platform/platform.ts'
import { AppLogoMark } from './logo-splash.tsx'
import { getOnboardingPalette } from './palette.ts'
import './first-run.css'

const KEYFRAMES_ID = 'yorv-onboarding-keyframes'
const KEYFRAMES = `
@keyframes yorvFadeUp { from { opacity: 0; transform: translateY(8px) } }
@keyframes yorvDrift { 50% { transform: translate(var(--drift-x), var(--drift-y)) rotate(6deg) } }
.yorv-fade-up { animation: yorvFadeUp .32s cubic-bezier(.2, 0, 0, 1) backwards }
`

/** The movements of the first-run screens, once in the document however many of them ask. */
export function useOnboardingKeyframes(): void {
  useEffect(() => {
    if (document.getElementById(KEYFRAMES_ID)) return
    const style = document.createElement('style')
    style.id = KEYFRAMES_ID
    style.textContent = KEYFRAMES
    document.head.append(style)
  }, [])
}

export function OnboardingBackdrop({ mode = 'dark' }: { mode?: 'light' | 'dark' }) {
  useOnboardingKeyframes()
  const { ink, t1 } = getOnboardingPalette(mode)
  return (
    <div className="onboarding-backdrop" style={{ background: ink, color: t1 }} aria-hidden>
      <i />
      <i />
    </div>
  )
}

interface StepHeaderProps {
  label: string
  /** In per cent. */
  progress: number
}

export const OnboardingStepHeader = ({ label, progress }: StepHeaderProps) => (
  <header className="onboarding-header">
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={progress}
      style={{ '--part': `${progress}%` } as CSSProperties}
    />
    <b>
      <AppLogoMark />
      Yorv
    </b>
    <span>{label}</span>
  </header>
)

const ICONS = { arrow: 'M5 12h14M13 6l6 6-6 6', check: 'm5 12.5 4.5 4.5L19 7.5' }

export const OnboardingIcon = ({ name, size = 18 }: { name: keyof typeof ICONS; size?: number }) => (
  <svg
    width={size}
    height={size}
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth="1.6"
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden
  >
    <path d={ICONS[name]} />
  </svg>
)

interface OnboardingButtonProps {
  kind?: 'primary' | 'secondary'
  full?: boolean
  disabled?: boolean
  onClick(): void
  children: ReactNode
}

export const OnboardingButton = ({ kind = 'primary', full, disabled, onClick, children }: OnboardingButtonProps) => (
  <button
    type="button"
    className={`onboarding-button ${kind} ${full ? 'full' : ''}`}
    disabled={disabled}
    onClick={() => {
      void hapticLight()
      onClick()
    }}
  >
    {children}
    <OnboardingIcon name="arrow" />
  </button>
)

interface OnboardingHeadingProps {
  kicker?: string
  /** The emphasized part has the accent's colour. */
  title: ReactNode
  text?: string
}

export const OnboardingHeading = ({ kicker, title, text }: OnboardingHeadingProps) => (
  <div className="onboarding-heading">
    {kicker && <small>{kicker}</small>}
    <h1>{title}</h1>
    {text && <p>{text}</p>}
  </div>
)

export function OnboardingStepLayout({ children }: { children: ReactNode }) {
  return <div className={`onboarding-step ${useIsMobile() ? 'compact' : ''}`}>{children}</div>
}
