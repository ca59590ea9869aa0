import { useEffect, useEffectEvent, useState } from 'react'
import { integrationsController } from '#core/integrations/index.ts'
import { OnboardingButton, OnboardingHeading, OnboardingIcon, OnboardingStepLayout } from '#core/ui/first-run/index.ts'
import './steps.css'

/** In milliseconds, long enough to read that the connection works. */
const LEAVES_AFTER = 1200

interface CalendarStepProps {
  onNext(): void
  onSkip(): void
}

export function CalendarStep({ onNext, onSkip }: CalendarStepProps) {
  const [state, setState] = useState<'idle' | 'connecting' | 'connected' | 'failed'>('idle')
  const leave = useEffectEvent(onNext)
  useEffect(() => {
    if (state !== 'connected') return
    const timer = setTimeout(() => leave(), LEAVES_AFTER)
    return () => clearTimeout(timer)
  }, [state])

  async function connect() {
    setState('connecting')
    setState((await integrationsController.signInToCalendar('onboarding')) === null ? 'connected' : 'failed')
  }
  return (
    <OnboardingStepLayout>
      <OnboardingHeading
        kicker="Calendar"
        title={
          <>
            Add your <em>calendar.</em>
          </>
        }
        text="See meetings beside your tasks."
      />
      {state === 'connected' ? (
        <p className="onboarding-connected" role="status">
          <OnboardingIcon name="check" />
          Connected
        </p>
      ) : (
        <div className="step-actions">
          <OnboardingButton disabled={state === 'connecting'} onClick={() => void connect()}>
            {state === 'connecting' ? 'Connecting...' : 'Connect Google Calendar'}
          </OnboardingButton>
          <button type="button" className="skip" onClick={onSkip}>
            Not now
          </button>
          {state === 'failed' && <p role="alert">Connection failed. Try again, or skip this step.</p>}
        </div>
      )}
    </OnboardingStepLayout>
  )
}
