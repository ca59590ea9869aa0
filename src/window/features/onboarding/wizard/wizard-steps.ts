/** The bar shows `progress` per cent. */
export const WIZARD_STEPS = {
  welcome: { label: '01 · Welcome', progress: 20 },
  'mobile-first-value': { label: '02 · Capture', progress: 100 },
  customize: { label: '03 · Appearance', progress: 40 },
  'onboard-tasks': { label: '04 · Tasks', progress: 60 },
  'onboard-calendar': { label: '05 · Calendar', progress: 80 },
  ready: { label: '06 · Ready', progress: 100 },
  'sync-connect': { label: '02 · Connect', progress: 50 },
  scanning: { label: '02 · Reading', progress: 66 },
  insight: { label: '03 · Your vault', progress: 100 },
} as const

export type WizardStep = keyof typeof WIZARD_STEPS

/** The steps to which the phone's back button leads. */
export const STEP_BEFORE: Partial<Record<WizardStep, WizardStep>> = {
  'mobile-first-value': 'welcome',
  'sync-connect': 'welcome',
  scanning: 'welcome',
  insight: 'welcome',
  customize: 'mobile-first-value',
  'onboard-tasks': 'customize',
  'onboard-calendar': 'onboard-tasks',
  ready: 'onboard-calendar',
}
