interface CoverGradient {
  id: string
  /** Colours from the start to the end. */
  dark: readonly [string, string, string]
  light: readonly [string, string, string]
}

export const DASHBOARD_COVER_GRADIENTS: readonly CoverGradient[] = [
  { id: 'ember', dark: ['#0f0c29', '#302b63', '#24243e'], light: ['#ede7f6', '#d1c4e9', '#b39ddb'] },
  { id: 'sunset', dark: ['#141e30', '#6b2737', '#e44d26'], light: ['#fce4ec', '#f8bbd0', '#f48fb1'] },
  { id: 'ocean', dark: ['#0f2027', '#203a43', '#2c5364'], light: ['#e0f2f1', '#b2dfdb', '#80cbc4'] },
  { id: 'aurora', dark: ['#0d1b2a', '#1b4332', '#40916c'], light: ['#e8f5e9', '#c8e6c9', '#a5d6a7'] },
  { id: 'midnight', dark: ['#020024', '#090979', '#0d0d3f'], light: ['#e3f2fd', '#bbdefb', '#90caf9'] },
  { id: 'dusk', dark: ['#1a1a2e', '#432371', '#9b4dca'], light: ['#f3e5f5', '#e1bee7', '#ce93d8'] },
  { id: 'slate', dark: ['#141414', '#2c2c2c', '#3d3d3d'], light: ['#eceff1', '#cfd8dc', '#b0bec5'] },
  { id: 'warm', dark: ['#1c1107', '#4a2c0a', '#8b4513'], light: ['#efebe9', '#d7ccc8', '#bcaaa4'] },
]

const IMAGE = 'custom:'

export const imageCover = (path: string): string => IMAGE + path

type DashboardCover =
  | { type: 'image'; id: 'custom'; path: string }
  | { type: 'gradient'; id: string; gradient: CoverGradient }

/** Null for no cover. */
export function resolveDashboardCover(setting: string): DashboardCover | null {
  if (!setting) return null
  if (setting.startsWith(IMAGE)) return { type: 'image', id: 'custom', path: setting.slice(IMAGE.length) }
  const gradient = DASHBOARD_COVER_GRADIENTS.find(({ id }) => id === setting) ?? DASHBOARD_COVER_GRADIENTS[0]!
  return { type: 'gradient', id: gradient.id, gradient }
}

export const coverGradientCss = ({ dark, light }: CoverGradient, isLightTheme: boolean): string =>
  `linear-gradient(135deg, ${(isLightTheme ? light : dark).join(', ')})`

export function randomCoverGradient(except?: string): CoverGradient {
  const candidates = DASHBOARD_COVER_GRADIENTS.filter(({ id }) => id !== except)
  return candidates[Math.floor(Math.random() * candidates.length)]!
}
