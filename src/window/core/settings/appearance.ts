import {
  editorPresetForAppTheme,
  effectiveColorMode,
  EDITOR_STYLE_ELEMENTS,
  getAppTheme,
  validateSettingChange,
  type AppThemeId,
  type ColorMode,
  type EditorStyleElement,
  type SettingKey,
  type SettingsMap,
} from '#shared/settings/index.ts'

interface AccentPalette {
  primary: string
  hover: string
  secondary: string
  tertiary: string
  rgb: string
}

const palette = (primary: string, hover: string, secondary: string, tertiary: string, rgb: string): AccentPalette => ({
  primary,
  hover,
  secondary,
  tertiary,
  rgb,
})

export const ACCENT_PALETTES = {
  orange: palette('#f97316', '#ea580c', '#fb923c', '#fdba74', '249, 115, 22'),
  purple: palette('#8b5cf6', '#7c3aed', '#a78bfa', '#c4b5fd', '139, 92, 246'),
  blue: palette('#3b82f6', '#2563eb', '#60a5fa', '#93c5fd', '59, 130, 246'),
  green: palette('#16a34a', '#15803d', '#22c55e', '#4ade80', '22, 163, 74'),
  pink: palette('#ec4899', '#db2777', '#f472b6', '#f9a8d4', '236, 72, 153'),
  red: palette('#ef4444', '#dc2626', '#f87171', '#fca5a5', '239, 68, 68'),
  cyan: palette('#06b6d4', '#0891b2', '#22d3ee', '#67e8f9', '6, 182, 212'),
} as const

const ACCENT_VARIABLES = [
  '--accent-primary',
  '--accent-primary-hover',
  '--accent-secondary',
  '--accent-tertiary',
  '--accent-rgb',
  '--gradient-primary',
  '--shadow-glow',
  '--selection-bg',
  '--wikilink-bg',
  '--wikilink-bg-hover',
  '--wikilink-bg-active',
] as const

const EDITOR_STYLE_VARIABLES = Object.fromEntries(
  EDITOR_STYLE_ELEMENTS.map((element) => [element, `--editor-${element}-color`]),
) as Record<EditorStyleElement, string>

const monospaceStack = 'ui-monospace, SFMono-Regular, Menlo, Monaco, Consolas, monospace'
const sansStack =
  "ui-sans-serif, system-ui, sans-serif, 'Apple Color Emoji', 'Segoe UI Emoji', 'Segoe UI Symbol', 'Noto Color Emoji'"
const bodyStack = "'Space Grotesk', 'Inter', -apple-system, BlinkMacSystemFont, 'Segoe UI', sans-serif"
const headingStack = '-apple-system, BlinkMacSystemFont, sans-serif'
const uiFontSizes: Record<string, string> = { small: '13px', default: '14px', large: '16px' }
const cursorStyles = ['line', 'block', 'underline']
const cursorBlinks = ['blink', 'smooth', 'expand', 'phase', 'off']

const rootElement = () => document.documentElement

const systemPrefersDark = () =>
  typeof window.matchMedia === 'function' && window.matchMedia('(prefers-color-scheme: dark)').matches

export function applyColorScheme(mode: ColorMode) {
  const root = rootElement()
  root.style.colorScheme = mode
  root.classList.toggle('theme-light', mode === 'light')
  root.classList.toggle('theme-dark', mode === 'dark')
}

function clearAccentVariables() {
  for (const name of ACCENT_VARIABLES) rootElement().style.removeProperty(name)
}

export function applyAccentColor(name: string) {
  const accent = Object.hasOwn(ACCENT_PALETTES, name)
    ? ACCENT_PALETTES[name as keyof typeof ACCENT_PALETTES]
    : ACCENT_PALETTES.orange
  const { primary, hover, secondary, tertiary, rgb } = accent
  const values = [
    primary,
    hover,
    secondary,
    tertiary,
    rgb,
    `linear-gradient(135deg, ${hover} 0%, ${primary} 50%, ${secondary} 100%)`,
    `0 0 40px rgba(${rgb}, 0.2)`,
    `rgba(${rgb}, 0.45)`,
    `rgba(${rgb}, 0.14)`,
    `rgba(${rgb}, 0.24)`,
    `rgba(${rgb}, 0.10)`,
  ]
  ACCENT_VARIABLES.forEach((variable, index) => rootElement().style.setProperty(variable, values[index]!))
}

function applyEditorStyles(json: string, themeId: string) {
  const { style } = rootElement()
  for (const variable of Object.values(EDITOR_STYLE_VARIABLES)) style.removeProperty(variable)
  try {
    const colors = (JSON.parse(json) as Record<string, Record<string, string> | undefined> | null)?.[themeId]
    for (const element of EDITOR_STYLE_ELEMENTS) {
      const color = colors?.[element]
      if (color) style.setProperty(EDITOR_STYLE_VARIABLES[element], color)
    }
  } catch (error) {
    console.warn('[Settings] Failed to parse editor styles:', error)
  }
}

function chooseClass(prefix: string, names: string[], name: string) {
  const { classList } = rootElement()
  classList.remove(...names.map((one) => prefix + one))
  classList.add(prefix + name)
}

/**
 * Stops all colour transitions while the theme changes. Otherwise a text that fades by itself could not be read on its
 * new background. This is no class, since the next start takes over the document's classes.
 */
function stopFading(change = '') {
  const { dataset } = rootElement()
  dataset.changesColors = change
  requestAnimationFrame(() => {
    dataset.changesColors = ''
    requestAnimationFrame(() => delete dataset.changesColors)
  })
}

/** The browser copies colours along, and light words from a dark window can't be seen in a letter. */
export const copyInBlack = ({ defaultPrevented }: Event) => defaultPrevented || stopFading('copy')

/** Writes the settings for the appearance onto the document, where the style sheet reads them. */
export function applySettingsToDocument(settings: SettingsMap) {
  const root = rootElement()
  const set = (name: string, value: string) => root.style.setProperty(name, value)
  const editorFont = settings['editor.fontFamily']
  set('--editor-font-family', editorFont ? `'${editorFont}', ${monospaceStack}` : monospaceStack)
  set('--editor-font-size', `${settings['editor.fontSize']}px`)
  set('--editor-line-height', String(settings['editor.lineHeight']))

  const font = settings['appearance.fontFamily']
  const before = font ? `'${font}', ` : ''
  if (font) set('--font-sans', before + sansStack)
  else root.style.removeProperty('--font-sans')
  set('--font-body', before + bodyStack)
  set('--font-heading', before + headingStack)
  const widthOf = (isReadable: boolean) => (isReadable ? '750px' : '100%')
  set('--editor-max-width', widthOf(settings['editor.readableLineLength']))
  set('--zen-max-width', widthOf(settings['editor.zenModeReadableWidth']))
  set('--ui-font-size', uiFontSizes[settings['appearance.uiFontSize']] ?? '14px')

  const theme = getAppTheme(settings['appearance.appTheme'])
  const mode = effectiveColorMode(theme.id, settings['appearance.theme'], systemPrefersDark())
  if (root.dataset.theme !== theme.id || root.style.colorScheme !== mode) stopFading()
  root.dataset.theme = theme.id
  applyColorScheme(mode)
  if (theme.usesOwnAccent) clearAccentVariables()
  else applyAccentColor(String(settings['appearance.accentColor']))

  root.classList.toggle('compact-mode', settings['appearance.compactMode'] === true)
  chooseClass('cursor-', cursorStyles, settings['editor.cursorStyle'] || 'line')
  chooseClass('cursor-', cursorBlinks, settings['editor.cursorBlink'] || 'blink')
  set('--cursor-width', `${settings['editor.cursorWidth'] || 2}px`)
  applyEditorStyles(String(settings['appearance.editorStyles'] || '{}'), theme.id)
}

/** Some themes replace the user's colours of the editor. */
export function applyAppThemeColors(settings: SettingsMap, modifiedKeys: ReadonlySet<SettingKey>, themeId: AppThemeId) {
  const preset = editorPresetForAppTheme(themeId)
  if (!preset) return { settings, modifiedKeys }
  let styles: Record<string, unknown> = {}
  try {
    const stored: unknown = JSON.parse(String(settings['appearance.editorStyles'] || '{}'))
    if (stored && typeof stored === 'object' && !Array.isArray(stored)) styles = stored as Record<string, unknown>
  } catch (error) {
    console.warn('[Settings] Replacing malformed editor styles while applying app theme:', error)
  }
  const text = JSON.stringify({ ...styles, [themeId]: { ...preset.colors } })
  const change = validateSettingChange(settings, modifiedKeys, 'appearance.editorStyles', text)
  return change.ok ? { settings: change.settings, modifiedKeys: change.modifiedKeys } : { settings, modifiedKeys }
}
