export interface AppThemeDefinition {
  id: string
  label: string
  description: string
  /** Background, secondary surface, accent and text, as the theme picker draws them. */
  swatches: readonly [background: string, surface: string, accent: string, text: string]
  /** The theme always uses this mode; the colour-mode setting is locked. */
  fixedColorMode?: ColorMode
  /** The theme brings its own accent colours; the accent setting is locked. */
  usesOwnAccent?: boolean
  legacy?: boolean
}

export type ColorMode = 'light' | 'dark'

/** The first one stands in for every unknown id. */
export const APP_THEMES = [
  {
    id: 'default',
    label: 'Default',
    description: 'The regular Yorv interface in light, dark, or system mode.',
    swatches: ['#0F172A', '#172033', '#f97316', '#ececef'],
  },
  {
    id: 'brutalist',
    label: 'Classic',
    description: 'The original light neo-brutalist Yorv appearance.',
    swatches: ['#FFFBEB', '#FFE0B2', '#000000', '#D8B4FE'],
    fixedColorMode: 'light',
  },
  {
    id: 'nord',
    label: 'Nord',
    description: 'A calm Polar Night interface with the canonical Nord palette.',
    swatches: ['#2E3440', '#3B4252', '#88C0D0', '#ECEFF4'],
    fixedColorMode: 'dark',
    usesOwnAccent: true,
  },
  {
    id: 'kanagawa-lotus',
    label: 'Kanagawa Lotus',
    description: 'A warm parchment interface inspired by the Kanagawa Lotus palette.',
    swatches: ['#F2ECBC', '#E7DDBA', '#C84053', '#545464'],
    fixedColorMode: 'light',
    usesOwnAccent: true,
  },
  {
    id: 'dracula',
    label: 'Dracula',
    description: 'A vivid dark interface with the canonical Dracula palette.',
    swatches: ['#282A36', '#44475A', '#BD93F9', '#F8F8F2'],
    fixedColorMode: 'dark',
    usesOwnAccent: true,
  },
  {
    id: 'solarized-dark',
    label: 'Solarized Dark',
    description: 'A low-contrast blue-green interface with the canonical Solarized palette.',
    swatches: ['#002B36', '#073642', '#2AA198', '#EEE8D5'],
    fixedColorMode: 'dark',
    usesOwnAccent: true,
  },
  {
    id: 'catppuccin-mocha',
    label: 'Catppuccin Mocha',
    description: 'A soft pastel dark interface with the canonical Catppuccin Mocha palette.',
    swatches: ['#1E1E2E', '#313244', '#CBA6F7', '#CDD6F4'],
    fixedColorMode: 'dark',
    usesOwnAccent: true,
  },
  {
    id: 'desk',
    label: 'Desk',
    description: 'A cozy workspace with paper and filing-cabinet details.',
    swatches: ['#D4C4A8', '#C9B896', '#FFF59D', '#6B5344'],
    fixedColorMode: 'light',
    legacy: true,
  },
  {
    id: 'terminal',
    label: 'Terminal',
    description: 'A retro command-line interface with green-on-black styling.',
    swatches: ['#0A0A0A', '#111111', '#4ADE80', '#86EFAC'],
    fixedColorMode: 'dark',
    legacy: true,
  },
  {
    id: 'arcade',
    label: 'Arcade',
    description: 'A neon 8-bit interface inspired by classic arcade cabinets.',
    swatches: ['#0A0A1A', '#0F0F2A', '#FF2D95', '#00FFFF'],
    fixedColorMode: 'dark',
    legacy: true,
  },
  {
    id: 'blueprint',
    label: 'Blueprint',
    description: 'A technical drawing interface with grids and drafting details.',
    swatches: ['#0D2847', '#091E38', '#4FC3F7', '#E0EEFF'],
    fixedColorMode: 'dark',
    legacy: true,
  },
] as const satisfies readonly AppThemeDefinition[]

export type AppThemeId = (typeof APP_THEMES)[number]['id']

const themesById = new Map<string, AppThemeDefinition & { id: AppThemeId }>(
  APP_THEMES.map((theme) => [theme.id, theme]),
)

export const isKnownAppTheme = (value: unknown): value is AppThemeId =>
  typeof value === 'string' && themesById.has(value)

export const getAppTheme = (value: unknown): AppThemeDefinition & { id: AppThemeId } =>
  isKnownAppTheme(value) ? themesById.get(value)! : APP_THEMES[0]

export function effectiveColorMode(themeId: unknown, colorMode: unknown, systemPrefersDark: boolean): ColorMode {
  const fixed = getAppTheme(themeId).fixedColorMode
  if (fixed) return fixed
  if (colorMode === 'light' || colorMode === 'dark') return colorMode
  return systemPrefersDark ? 'dark' : 'light'
}

/** Values of the former setting `appearance.dashboardStyle`, and the theme each has become. */
const LEGACY_DASHBOARD_STYLE_THEMES: ReadonlyMap<string, AppThemeId> = new Map([
  ['default', 'default'],
  ['brutalist', 'brutalist'],
  ['desk', 'desk'],
  ['terminal', 'terminal'],
  ['arcade', 'arcade'],
  ['blueprint', 'blueprint'],
])

/** The app theme of a stored settings record; `needsPersist` when the record should be saved without its old entry. */
export function resolveAppThemeSetting(stored: Readonly<Record<string, unknown>> | null | undefined): {
  value: AppThemeId
  needsPersist: boolean
} {
  if (!stored) return { value: 'default', needsPersist: false }
  const hasOldStyle = Object.hasOwn(stored, 'appearance.dashboardStyle')
  if (Object.hasOwn(stored, 'appearance.appTheme')) {
    const value = stored['appearance.appTheme']
    const known = isKnownAppTheme(value)
    return { value: known ? value : 'default', needsPersist: hasOldStyle || !known }
  }
  if (!hasOldStyle) return { value: 'default', needsPersist: false }
  const style = String(stored['appearance.dashboardStyle'] ?? '')
  return { value: LEGACY_DASHBOARD_STYLE_THEMES.get(style) ?? 'default', needsPersist: true }
}
