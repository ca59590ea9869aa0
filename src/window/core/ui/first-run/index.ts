export {
  OnboardingBackdrop,
  OnboardingButton,
  OnboardingHeading,
  OnboardingIcon,
  OnboardingStepHeader,
  OnboardingStepLayout,
} from './first-run.tsx'
export { LogoSplash } from './logo-splash.tsx'
export { getOnboardingPalette, paletteVariables } from './palette.ts'
