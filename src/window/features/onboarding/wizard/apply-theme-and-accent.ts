import { applyAccentColor, applyColorScheme } from '#core/settings/appearance.ts'

/** Shows a choice at once, before it is stored. */
export function applyThemeAndAccent(theme: string, accent: string): void {
  applyColorScheme(theme === 'light' ? 'light' : 'dark')
  applyAccentColor(accent)
}
