import { registerFeatureService } from '#core/registry/feature-services.ts'
import { registerScreen } from '#core/registry/screens.ts'
import { getStartedGuide } from './guide/get-started-guide.ts'

registerScreen('onboarding', () => import('./onboarding-gate.tsx'))
registerScreen('guide', () => import('./guide/get-started-guide-view.tsx'))
registerFeatureService('guide', getStartedGuide)
