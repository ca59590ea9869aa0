import { ArrowLeft, ArrowRight, Files, House, Maximize, Rocket, Settings, Wrench } from 'lucide-react'
import { dashboardController, navigationController, uiController, appStore, uiStore } from '#core/workspace/index.ts'
import type { Command } from '#core/registry/commands.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { openDailyNote, toggleSidebar } from '../actions.ts'
import { openOverlay, toggleOverlay } from '#core/registry/overlays.ts'

const workspace = () => appStore.getState()

function togglePin() {
  const { activeTabId, togglePinTab } = workspace()
  if (activeTabId) togglePinTab(activeTabId)
}

/** Screens use these commands to send the user to a setting that they need. */
const settingsCommand = (category: 'sync' | 'account' | 'ai' | 'inbox' | 'integrations', title: string): Command => ({
  id: `open-${category}-settings`,
  title,
  event: `open-${category}-settings`,
  run: () => uiController.requestSettings(category),
})

export const WORKSPACE_COMMANDS: readonly Command[] = [
  {
    id: 'go-back',
    title: 'Go Back',
    description: 'Navigate to previous note',
    icon: ArrowLeft,
    category: 'navigation',
    shortcut: 'shortcuts.goBack',
    repeats: true,
    run: () => workspace().navigateBack(),
  },
  {
    id: 'go-forward',
    title: 'Go Forward',
    description: 'Navigate to next note',
    icon: ArrowRight,
    category: 'navigation',
    shortcut: 'shortcuts.goForward',
    repeats: true,
    run: () => workspace().navigateForward(),
  },
  {
    id: 'view-files',
    title: 'Show All Notes',
    description: 'View all notes',
    icon: Files,
    category: 'view',
    run: () => navigationController.setCurrentView('files'),
  },
  {
    id: 'view-dashboard',
    title: 'Go to Dashboard',
    description: 'Your home view',
    icon: House,
    keywords: ['home', 'today', 'start'],
    category: 'view',
    shortcut: 'shortcuts.dashboard',
    menu: {
      label: 'Dashboard',
      action: 'dashboard',
      useIsActive: () =>
        appStore((state) => state.currentView === 'files' && !state.activeTabId && state.dashboardLens !== 'reflect'),
      tourTarget: 'dashboard',
    },
    run(from) {
      navigationController.openDashboard()
      dashboardController.entered(from === 'palette' || from === 'shortcut' ? from : 'fab')
    },
  },
  {
    id: 'open-settings',
    title: 'Open Settings',
    description: 'Configure Yorv preferences',
    icon: Settings,
    category: 'navigation',
    shortcut: 'shortcuts.settings',
    run: () => openOverlay('settings'),
  },
  settingsCommand('sync', 'Sync Settings'),
  settingsCommand('account', 'Account Settings'),
  settingsCommand('ai', 'AI Settings'),
  settingsCommand('inbox', 'Inbox Settings'),
  settingsCommand('integrations', 'Integration Settings'),
  {
    id: 'zen-mode',
    title: 'Zen Mode',
    description: 'Distraction-free fullscreen writing',
    icon: Maximize,
    category: 'view',
    shortcut: 'shortcuts.zenMode',
    run: () => uiController.toggleZenMode(),
  },
  {
    id: 'gsd-mode',
    title: 'GSD Mode',
    description: 'Get Shit Done - Zen Mode + Daily Note instantly',
    icon: Rocket,
    category: 'view',
    fixedKeys: 'mod+alt+g',
    run() {
      uiController.setZenMode(true)
      return openDailyNote()
    },
  },
  {
    id: 'command-palette',
    title: 'Command Palette',
    shortcut: 'shortcuts.commandPalette',
    run: () => toggleOverlay('command-palette'),
  },
  {
    id: 'yorv-menu',
    title: 'Yorv Menu',
    shortcut: 'shortcuts.yorvMenu',
    run: () => sendWindowEvent('toggle-yorv-menu'),
  },
  {
    id: 'open-toolbox',
    title: 'Toolbox',
    icon: Wrench,
    menu: { label: 'Toolbox', action: 'toolbox' },
    run: () => sendWindowEvent('yorv:open-toolbox'),
  },
  {
    id: 'toggle-sidebar',
    title: 'Toggle Sidebar',
    shortcut: 'shortcuts.toggleSidebar',
    run: toggleSidebar,
  },
  {
    id: 'toggle-right-bar',
    title: 'Toggle Right Bar',
    shortcut: 'shortcuts.toggleRightBar',
    run: () => uiStore.getState().toggleRightBar(),
  },
  { id: 'pin-tab', title: 'Pin/Unpin Tab', shortcut: 'shortcuts.pinTab', run: togglePin },
]
