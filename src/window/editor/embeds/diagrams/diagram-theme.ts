type Shade = 'light' | 'dark'

/** What differs between a light and a dark page; one value stands for both. */
const colors: Record<string, string | Record<Shade, string>> = {
  primaryColor: '#3b82f6',
  primaryTextColor: { light: '#1e293b', dark: '#e2e8f0' },
  primaryBorderColor: { light: '#93c5fd', dark: '#60a5fa' },
  secondaryColor: '#f97316',
  secondaryTextColor: { light: '#1e293b', dark: '#e2e8f0' },
  secondaryBorderColor: { light: '#fdba74', dark: '#fb923c' },
  tertiaryColor: '#10b981',
  tertiaryTextColor: { light: '#1e293b', dark: '#e2e8f0' },
  tertiaryBorderColor: { light: '#6ee7b7', dark: '#34d399' },
  lineColor: { light: '#cbd5e1', dark: '#334155' },
  textColor: { light: '#334155', dark: '#94a3b8' },
  mainBkg: { light: '#f1f5f9', dark: '#1e293b' },
  nodeBorder: { light: '#94a3b8', dark: '#475569' },
  gridColor: { light: '#e2e8f0', dark: 'rgba(255, 255, 255, 0.06)' },
  todayLineColor: '#f97316',
  sectionBkgColor: { light: '#f8fafc', dark: 'rgba(255, 255, 255, 0.02)' },
  altSectionBkgColor: { light: '#f1f5f9', dark: 'rgba(255, 255, 255, 0.05)' },
  sectionBkgColor2: { light: '#f1f5f9', dark: 'rgba(255, 255, 255, 0.05)' },
  taskBkgColor: '#3b82f6',
  taskBorderColor: '#2563eb',
  taskTextColor: '#ffffff',
  taskTextLightColor: '#ffffff',
  taskTextDarkColor: '#1e293b',
  activeTaskBkgColor: '#f97316',
  activeTaskBorderColor: '#ea580c',
  doneTaskBkgColor: { light: '#10b981', dark: '#059669' },
  doneTaskBorderColor: { light: '#059669', dark: '#047857' },
  critBkgColor: { light: '#ef4444', dark: '#dc2626' },
  critBorderColor: { light: '#dc2626', dark: '#b91c1c' },
}

export const isLightTheme = (): boolean => document.documentElement.classList.contains('theme-light')

export function diagramColors(isLight: boolean): Record<string, string> {
  const shade = isLight ? 'light' : 'dark'
  return Object.fromEntries(
    Object.entries(colors).map(([name, color]) => [name, typeof color === 'string' ? color : color[shade]]),
  )
}
