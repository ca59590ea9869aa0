export {
  OnboardingBackdrop,
  OnboardingButton,
  OnboardingHeading,
  OnboardingIcon,
  OnboardingStepHeader,
  OnboardingStepLayout,
  useOnboardingKeyframes,
} from './first-run.tsx'
export { AppLogoMark, LogoSplash } from './logo-splash.tsx'
export { getOnboardingPalette, ONBOARDING_COLORS, paletteVariables, type OnboardingPalette } from './palette.ts'
