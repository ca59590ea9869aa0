import { LogoSplash, OnboardingStepLayout } from '#core/ui/first-run/index.ts'

export const ReadingVaultStep = () => (
  <OnboardingStepLayout>
    <LogoSplash title="Reading your vault" subtitle="Your files stay where they are." />
  </OnboardingStepLayout>
)
