import type { CSSProperties } from 'react'
import {
  getOnboardingPalette,
  OnboardingButton,
  OnboardingHeading,
  OnboardingIcon,
  OnboardingStepLayout,
  paletteVariables,
} from '#core/ui/first-run/index.ts'
import { ACCENT_CHOICES, THEME_CHOICES } from '#core/ui/index.ts'
import './steps.css'

export type ThemeId = (typeof THEME_CHOICES)[number]['id']
export type AccentId = (typeof ACCENT_CHOICES)[number]['id']

interface AppearanceStepProps {
  theme: ThemeId
  accent: AccentId
  onThemeChange(theme: ThemeId): void
  onAccentChange(accent: AccentId): void
  onNext(): void
}

export const AppearanceStep = ({ theme, accent, onThemeChange, onAccentChange, onNext }: AppearanceStepProps) => (
  <OnboardingStepLayout>
    <OnboardingHeading
      kicker="Appearance"
      title={
        <>
          Make Yorv <em>yours.</em>
        </>
      }
      text="Choose a background and accent."
    />
    <section className="onboarding-choice" aria-label="Background">
      <h2>Background</h2>
      <div className="onboarding-backgrounds">
        {THEME_CHOICES.map(({ id, label }) => (
          <button key={id} type="button" aria-pressed={theme === id} onClick={() => onThemeChange(id)}>
            <span
              className="onboarding-sample"
              style={paletteVariables(getOnboardingPalette(id)) as CSSProperties}
              aria-hidden
            >
              <i />
              <i />
              <i />
            </span>
            <span>{label}</span>
            {theme === id && <small>Selected</small>}
          </button>
        ))}
      </div>
    </section>
    <section className="onboarding-choice" aria-label="Accent">
      <h2>Accent</h2>
      <div className="onboarding-accents">
        {ACCENT_CHOICES.map(({ id, label, color }) => (
          <button
            key={id}
            type="button"
            aria-label={label}
            title={label}
            aria-pressed={accent === id}
            style={{ background: color }}
            onClick={() => onAccentChange(id)}
          >
            {accent === id && <OnboardingIcon name="check" />}
          </button>
        ))}
      </div>
    </section>
    <div className="step-actions">
      <OnboardingButton onClick={onNext}>Continue</OnboardingButton>
    </div>
  </OnboardingStepLayout>
)
