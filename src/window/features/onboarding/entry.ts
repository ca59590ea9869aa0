import { CircleQuestionMark } from 'lucide-react'
import { isNativeMobile } from '#core/platform/index.ts'
import { registerCommand } from '#core/registry/commands.ts'
import { fileViewFor, tabPages, windowPages } from '#core/registry/views.ts'
import { registerWindowService } from '#core/registry/window-services.ts'
import { appStore } from '#core/workspace/index.ts'

const loadGuide = () => import('./guide/get-started-guide-view.tsx')

windowPages.add({ id: 'onboarding', load: () => import('./onboarding-gate.tsx') })
tabPages.add({ id: 'get-started', load: loadGuide })
tabPages.add({ id: 'markdown-showcase', load: loadGuide })

registerCommand({
  id: 'get-started',
  title: 'Help: Get started',
  description: 'Writing, search, appearance, and Markdown examples',
  icon: CircleQuestionMark,
  category: 'navigation',
  isAvailable: () => !isNativeMobile(),
  run: async () => (await import('./guide/get-started-guide.ts')).getStartedGuide.open(),
})

registerWindowService(async () => (await import('./guide-tab.ts')).followGuideTab())
// While somebody new reads the terms, all that the first note needs is loaded.
registerWindowService(() => {
  if (appStore.getState().onboardingComplete) return
  void windowPages.find('onboarding')?.load()
  void fileViewFor('Untitled.md')?.load()
})
