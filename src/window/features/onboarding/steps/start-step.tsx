import { isNativeMobile } from '#core/platform/index.ts'
import { OnboardingButton, OnboardingHeading, OnboardingStepLayout } from '#core/ui/first-run/index.ts'
import './steps.css'

interface StartStepProps {
  onStartFresh(): void
  onSelectFolder(): void
}

export const StartStep = ({ onStartFresh, onSelectFolder }: StartStepProps) => (
  <OnboardingStepLayout>
    <OnboardingHeading
      title={
        <>
          Start with
          <br />
          what <em>matters.</em>
        </>
      }
      text="Open your notes or start fresh."
    />
    <div className="step-actions">
      <OnboardingButton onClick={onStartFresh}>Start fresh</OnboardingButton>
      <OnboardingButton kind="secondary" onClick={onSelectFolder}>
        {isNativeMobile() ? 'Connect to Yorv Sync' : 'Open a markdown folder'}
      </OnboardingButton>
    </div>
  </OnboardingStepLayout>
)
