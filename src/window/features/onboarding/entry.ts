import { CircleQuestionMark } from 'lucide-react'
import { onboardingExperiment } from '#core/telemetry/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { registerCommand } from '#core/registry/commands.ts'
import { fetchScreen, registerScreen } from '#core/registry/screens.ts'
import { fileViewFor } from '#core/registry/views.ts'
import { registerWindowService } from '#core/registry/window-services.ts'
import { appStore } from '#core/workspace/index.ts'
import { getStartedGuide } from './guide/get-started-guide.ts'
import './guide-tab.ts'

registerScreen('onboarding', () => import('./onboarding-gate.tsx'))
registerScreen('guide', () => import('./guide/get-started-guide-view.tsx'))

registerCommand({
  id: 'get-started',
  title: 'Help: Get started',
  description: 'Writing, search, appearance, and Markdown examples',
  icon: CircleQuestionMark,
  category: 'navigation',
  isAvailable: () => !isNativeMobile() && onboardingExperiment.read() !== null,
  run: () => getStartedGuide.open(),
})

// While somebody new reads the terms, all that the first note needs is fetched.
registerWindowService(() => {
  if (appStore.getState().onboardingComplete) return
  fetchScreen('onboarding')
  void fileViewFor('Untitled.md')?.load()
})
