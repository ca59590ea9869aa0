import { registerFeatureService } from '#core/registry/feature-services.ts'
import { fetchScreen, registerScreen } from '#core/registry/screens.ts'
import { fileViewFor } from '#core/registry/views.ts'
import { registerWindowService } from '#core/registry/window-services.ts'
import { appStore } from '#core/workspace/index.ts'
import { getStartedGuide } from './guide/get-started-guide.ts'
import './guide-tab.ts'

registerScreen('onboarding', () => import('./onboarding-gate.tsx'))
registerScreen('guide', () => import('./guide/get-started-guide-view.tsx'))
registerFeatureService('guide', getStartedGuide)

// While somebody new reads the terms, all that the first note needs is fetched.
registerWindowService(() => {
  if (appStore.getState().onboardingComplete) return
  fetchScreen('onboarding')
  void fileViewFor('Untitled.md')?.load()
})
