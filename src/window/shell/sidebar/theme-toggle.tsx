import { Monitor, Moon, Palette, Sun } from 'lucide-react'
import { useEffect, type MouseEvent } from 'react'
import { uiController } from '#core/workspace/index.ts'
import {
  applySettingsToDocument,
  followSystemDarkMode,
  settingsService,
  settingsStore,
  useThemeInfo,
} from '#core/settings/index.ts'
import { Icon, IconButton } from '#core/ui/index.ts'

const MODES = {
  light: { icon: Sun, label: 'Light', next: 'dark' },
  dark: { icon: Moon, label: 'Dark', next: 'system' },
  system: { icon: Monitor, label: 'Auto', next: 'light' },
} as const

const apply = () => applySettingsToDocument(settingsStore.getState().settings)

/** Switches from light to dark, to the mode of the desktop, and back to light. */
export function ThemeToggle({ collapsed = false }: { collapsed?: boolean }) {
  const { themeDefinition: theme } = useThemeInfo()
  const mode = settingsStore((state) => state.settings['appearance.theme']) || 'dark'
  const { icon, label, next } = MODES[mode as keyof typeof MODES] ?? MODES.system
  const forced = theme.fixedColorMode
  const followsSystem = mode === 'system' && !forced

  useEffect(() => {
    if (!followsSystem) return
    apply()
    return followSystemDarkMode(apply)
  }, [followsSystem])

  function change() {
    if (forced) return uiController.requestSettings('appearance')
    settingsService.setSetting('appearance.theme', next)
    uiController.themeChanged(next)
  }
  const shown = forced ? { icon: Palette, label: theme.label } : { icon, label }
  const tip = forced
    ? `${theme.label} uses ${forced} mode. Open Appearance to change the app theme.`
    : `Color mode: ${label}`
  // Nobody leaves the text for this.
  const given = { onMouseDown: (event: MouseEvent) => event.preventDefault(), onClick: change }
  if (collapsed) return <IconButton icon={shown.icon} label={tip} {...given} />
  return (
    <button type="button" className="row" data-tip={tip} {...given}>
      <Icon of={shown.icon} />
      <span className="cut">{shown.label}</span>
    </button>
  )
}
