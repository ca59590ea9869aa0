import { ACCENT_CHOICES } from '../appearance-choices.ts'

export interface OnboardingPalette {
  /** The ground of the page. */
  ink: string
  t1: string
  t2: string
  t3: string
  glass: string
  glassBorder: string
  primary: string
  onPrimary: string
  shadow: string
}

/** The first run has colours of its own: no theme has been chosen yet. */
export function getOnboardingPalette(mode: string, accent: string = ACCENT_CHOICES[0].color): OnboardingPalette {
  const own = { primary: accent, onPrimary: '#14100c' }
  return mode === 'light'
    ? {
        ...own,
        ink: '#f6f5f2',
        t1: '#1a1814',
        t2: '#4a4740',
        t3: '#66625a',
        glass: 'rgb(255 255 255 / .8)',
        glassBorder: 'rgb(26 24 20 / .16)',
        shadow: 'rgb(26 24 20 / .82)',
      }
    : {
        ...own,
        ink: '#0a0a0e',
        t1: '#f4f3f0',
        t2: '#b9b7b0',
        t3: '#8f8d87',
        glass: 'rgb(255 255 255 / .045)',
        glassBorder: 'rgb(255 255 255 / .14)',
        shadow: 'rgb(0 0 0 / .7)',
      }
}

const VARIABLES: Record<keyof OnboardingPalette, string> = {
  ink: '--sp-ink',
  t1: '--sp-t1',
  t2: '--sp-t2',
  t3: '--sp-t3',
  glass: '--sp-glass',
  glassBorder: '--sp-glass-border',
  primary: '--sp-primary',
  onPrimary: '--sp-on-primary',
  shadow: '--sp-shadow',
}
const NAMES = Object.keys(VARIABLES) as (keyof OnboardingPalette)[]

/** For the root of a first-run screen; everything below it follows. */
export const paletteVariables = (palette: OnboardingPalette): Record<string, string> =>
  Object.fromEntries(NAMES.map((name) => [VARIABLES[name], palette[name]]))
