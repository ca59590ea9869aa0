import { lazy } from 'react'

const load = () => import('./screen/settings-modal.tsx')

/** Fetches the screen before it is asked for, so that it opens at once. */
export const prepareSettings = (): void => void load()
export const SettingsModal = lazy(async () => ({ default: (await load()).SettingsModal }))
export const MobileSettingsScreen = lazy(async () => ({
  default: (await import('./screen/mobile-settings-screen.tsx')).MobileSettingsScreen,
}))

export { automationsEnabled, calendarIntegrationEnabled, SYNC_ENABLED } from './build-flags.ts'
export { onSuggestionModelChange } from './editors/local-models/model-changes.ts'
export { PRODUCT_LINKS } from './product-links.ts'
