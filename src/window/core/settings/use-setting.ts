import { useSyncExternalStore } from 'react'
import {
  effectiveColorMode,
  getAppTheme,
  isKnownAppTheme,
  type AppThemeId,
  type SettingKey,
  type SettingsMap,
} from '#shared/settings/index.ts'
import { settingsService, settingsStore } from './settings-store.ts'

export function useSetting<Key extends SettingKey>(key: Key): [SettingsMap[Key], (value: SettingsMap[Key]) => void] {
  const value = settingsStore((state) => state.getSetting(key))
  return [value, (next) => settingsService.setSetting(key, next)]
}

export function useAppTheme(): AppThemeId {
  const theme = settingsStore((state) => state.settings['appearance.appTheme'])
  return isKnownAppTheme(theme) ? theme : 'default'
}

const darkQuery = () =>
  typeof window.matchMedia === 'function' ? window.matchMedia('(prefers-color-scheme: dark)') : undefined

export function followSystemDarkMode(listener: () => void): () => void {
  const query = darkQuery()
  query?.addEventListener('change', listener)
  return () => query?.removeEventListener('change', listener)
}

const useSystemDarkMode = (): boolean => useSyncExternalStore(followSystemDarkMode, () => darkQuery()?.matches ?? false)

export function useThemeInfo() {
  const appTheme = useAppTheme()
  const colorMode = settingsStore((state) => state.settings['appearance.theme']) || 'dark'
  const effectiveMode = effectiveColorMode(appTheme, colorMode, useSystemDarkMode())
  return {
    appTheme,
    themeDefinition: getAppTheme(appTheme),
    effectiveMode,
    isLightTheme: effectiveMode === 'light',
    isDeskTheme: appTheme === 'desk',
    isTerminal: appTheme === 'terminal',
    isArcade: appTheme === 'arcade',
    isBlueprint: appTheme === 'blueprint',
    isBrutalist: appTheme === 'brutalist',
    isNord: appTheme === 'nord',
    isKanagawaLotus: appTheme === 'kanagawa-lotus',
    isDracula: appTheme === 'dracula',
    isSolarizedDark: appTheme === 'solarized-dark',
    isCatppuccinMocha: appTheme === 'catppuccin-mocha',
  }
}
