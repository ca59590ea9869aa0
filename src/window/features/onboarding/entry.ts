import { registerScreen } from '#core/registry/screens.ts'

registerScreen('onboarding', () => import('./onboarding-gate.tsx'))
