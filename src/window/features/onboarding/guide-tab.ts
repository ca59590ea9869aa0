import { onboardingExperiment, type OnboardingExperiment } from '#core/telemetry/index.ts'
import { appStore } from '#core/workspace/index.ts'

/** Closing the guide is a step of the first run too. */
export const followGuideTab = (
  experiment: Pick<OnboardingExperiment, 'guide'> = onboardingExperiment,
  store = appStore,
): (() => void) => {
  const hasGuide = ({ tabs }: { tabs: { kind?: string }[] }) => tabs.some(({ kind }) => kind === 'get-started')
  return store.subscribe((state, before) => {
    if (state.tabs !== before.tabs && hasGuide(before) && !hasGuide(state)) experiment.guide('closed')
  })
}
