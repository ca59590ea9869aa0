import { existsSync } from 'node:fs'
import type { Desktop, Tray } from '#desktop'
import type { Windows } from './windows.ts'

export type Translate = (key: string, values?: Record<string, string | number>) => string

export interface TrayDependencies {
  desktop: Desktop
  windows: Windows
  translate: Translate
  /** A PNG file. */
  icon: string
  quit(): void
}

/** The icon that keeps Yorv at hand while all its windows are closed. */
export function createProgramTray({ desktop, windows, translate, icon, quit }: TrayDependencies) {
  let tray: Tray | null = null
  let wanted = false
  /** A tray without a place to show itself doesn't bring a closed window back. */
  let present = false

  const openQuickCapture = () => void windows.openCapture('quickCapture')

  const menu = () => [
    { label: translate('tray.quickCapture'), click: openQuickCapture },
    {
      label: translate('tray.openDailyNote'),
      click() {
        windows.showMainWindow()
        windows.sendWhenReady('open-daily-note-from-tray')
      },
    },
    { label: '', separator: true },
    { label: translate('tray.openYorv'), click: () => windows.showMainWindow() },
    { label: '', separator: true },
    {
      label: translate('tray.quitTray'),
      click() {
        destroyTray()
        // With the window closed, too, nothing would be left to come back by.
        const main = windows.getMainWindow()
        if (!main?.isVisible() && !main?.isMinimized()) quit()
      },
    },
  ]

  function destroyTray() {
    wanted = false
    present = false
    tray?.destroy()
    tray = null
  }

  async function placeTray() {
    const created = await desktop.createTray(
      { icon, tooltip: 'Yorv', menu: menu(), click: openQuickCapture },
      (now) => {
        present = wanted && now
        // A panel that starts later than Yorv: only a new request gives a handle on the icon.
        if (present && !tray) void placeTray()
      },
    )
    if (!wanted) return created?.destroy()
    tray = created
    present ||= created !== null
  }

  return {
    async createTray() {
      if (!existsSync(icon)) {
        console.warn('[Tray] Tray icon not found at', icon, '- skipping tray creation')
        return
      }
      wanted = true
      await placeTray()
    },
    rebuildTrayMenu: () => tray?.setMenu(menu()),
    destroyTray,
    getTray: () => (present ? tray : null),
  }
}
