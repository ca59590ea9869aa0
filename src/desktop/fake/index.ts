import { randomBytes } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { KEY_BYTES, seal, unseal } from '../system/sealing.ts'
import type { Desktop, Display, NotificationOptions, TrayItem, TrayOptions } from '../types.ts'
import { createFakeWindow, type FakeWindow } from './fake-window.ts'

export type { FakeWindow } from './fake-window.ts'

/** A whole desktop in memory, and the hands of the user who sits before it. */
export interface FakeDesktop extends Desktop {
  openWindow(...args: Parameters<Desktop['openWindow']>): FakeWindow
  /** What the program asked of the desktop, in order: name and arguments. Windows have a log of their own. */
  readonly log: unknown[][]
  /** The open windows, oldest first. */
  readonly windows: FakeWindow[]
  readonly notifications: NotificationOptions[]
  display: Display
  /** What this desktop has; switch it off to test without. */
  has: { shortcuts: boolean; notifications: boolean; keystore: boolean; secretInClipboard: boolean }
  /** Keys that another program holds. */
  readonly takenKeys: Set<string>
  /** Answers of the next dialogs, in order. Without one a dialog is cancelled. */
  answer(...answers: (string | number | null)[]): void
  /** The next call of `openPath`, `openAddress`, `moveToTrash` or `print` fails with the text. */
  fail(name: string, text: string): void
  press(keys: string): void
  /** The panel with the tray comes or goes. */
  setTray(present: boolean): void
  /** The icon itself, or the menu's item with the label. */
  clickTray(label?: string): void
  trayMenu(): TrayItem[]
  clickNotification(title: string): void
  /** Another key in the keyring: what was sealed before can't be opened. */
  changeKey(): void
  wakeUp(): void
  /** The program behind the windows ends by itself. */
  loseWindows(): void
}

export function fakeDesktop(): FakeDesktop {
  const log: unknown[][] = []
  const windows: FakeWindow[] = []
  const notifications: NotificationOptions[] = []
  const shortcuts = new Map<string, () => void>()
  const takenKeys = new Set<string>()
  const answers: (string | number | null)[] = []
  const failures = new Map<string, string>()
  const resumeListeners = new Set<() => void>()
  const goneListeners = new Set<() => void>()
  const has = { shortcuts: true, notifications: true, keystore: true, secretInClipboard: false }
  let key = randomBytes(KEY_BYTES)
  let clipboard = ''
  let windowCount = 0
  let trayPresent = true
  let tray: { options: TrayOptions; changed(present: boolean): void } | null = null

  const failure = (name: string) => {
    const text = failures.get(name) ?? ''
    failures.delete(name)
    return text
  }
  const choose = (name: string) => async (options: object) => {
    log.push([name, options])
    return (answers.shift() ?? null) as string | null
  }
  const heldKey = () => {
    if (!has.keystore) throw new Error('The keyring of the system is not available')
    return key
  }
  const need = <Found>(found: Found | undefined | null, what: string): Found => {
    if (found === undefined || found === null) throw new Error(`There is no ${what}`)
    return found
  }

  const desktop: FakeDesktop = {
    kind: 'windows',
    log,
    windows,
    notifications,
    takenKeys,
    has,
    display: { bounds: { x: 0, y: 0, width: 1920, height: 1080 }, workArea: { x: 0, y: 0, width: 1920, height: 1040 } },

    openWindow(options) {
      const window = createFakeWindow(options, {
        id: `window-${++windowCount}`,
        takeFocus: () => windows.find((other) => other.isFocused())?.userBlurs(),
        closed: (gone) => void windows.splice(windows.indexOf(gone), 1),
      })
      log.push(['openWindow', options])
      windows.push(window)
      return window
    },
    displayAtPointer: async () => desktop.display,
    async registerShortcut(keys, run) {
      log.push(['registerShortcut', keys])
      if (!has.shortcuts) return 'unavailable'
      if (takenKeys.has(keys)) return 'taken'
      shortcuts.set(keys, run)
      return 'set'
    },
    unregisterShortcuts() {
      log.push(['unregisterShortcuts'])
      shortcuts.clear()
    },
    async createTray(options, changed = () => {}) {
      log.push(['createTray', options.tooltip])
      const created = { options, changed }
      tray = created
      return trayPresent
        ? {
            setMenu: (menu) => void (created.options = { ...created.options, menu }),
            destroy() {
              log.push(['destroyTray'])
              if (tray === created) tray = null
            },
          }
        : null
    },
    async notify(options) {
      if (has.notifications) notifications.push(options)
      return has.notifications
    },
    keystore: {
      ready: Promise.resolve(),
      unlock: async () => has.keystore,
      available: () => has.keystore,
      seal: (text) => seal(heldKey(), text),
      unseal: (sealed) => unseal(heldKey(), sealed),
    },
    dialogs: {
      chooseFolder: choose('chooseFolder'),
      chooseFile: choose('chooseFile'),
      saveFile: choose('saveFile'),
      async ask(options) {
        log.push(['ask', options])
        return (answers.shift() ?? options.cancelId ?? 0) as number
      },
    },
    clipboard: {
      readText: async () => clipboard,
      async writeText(text) {
        clipboard = text
      },
      holdsSecret: async () => desktop.has.secretInClipboard,
    },
    async pdf(html, { landscapeSlides }) {
      log.push(['pdf', html, { landscapeSlides }])
      return Buffer.from(`%PDF-1.4\n${html}`)
    },
    async print(html) {
      log.push(['print', html])
      const error = failure('print')
      return error ? { success: false, error } : { success: true }
    },
    async openAddress(url) {
      log.push(['openAddress', url])
      const error = failure('openAddress')
      if (error) throw new Error(error)
    },
    async openPath(path) {
      log.push(['openPath', path])
      return failure('openPath')
    },
    showInFolder: (path) => void log.push(['showInFolder', path]),
    /** The file really goes, since the program looks for it afterwards. */
    async moveToTrash(path) {
      log.push(['moveToTrash', path])
      const error = failure('moveToTrash')
      if (error) throw new Error(error)
      await rm(path, { recursive: true })
    },
    async writeDesktopEntry({ scheme, command }) {
      log.push(['writeDesktopEntry', scheme, command])
    },
    onGone(listener) {
      goneListeners.add(listener)
      return () => goneListeners.delete(listener)
    },
    onLoggedOut() {},
    onGraphicsCrash: () => () => {},
    onResume(listener) {
      resumeListeners.add(listener)
      return () => resumeListeners.delete(listener)
    },
    async close() {
      log.push(['close'])
      for (const window of windows.slice()) window.destroy()
      shortcuts.clear()
      tray = null
    },

    answer: (...more) => void answers.push(...more),
    fail: (name, text) => void failures.set(name, text),
    press: (keys) => need(shortcuts.get(keys), `shortcut ${keys}`)(),
    setTray(present) {
      if (present === trayPresent) return
      trayPresent = present
      tray?.changed(present)
    },
    clickTray(label) {
      const { click, menu } = need(trayPresent ? tray : null, 'tray icon').options
      if (label === undefined) return click()
      need(
        menu.find((item) => item.label === label && item.enabled !== false),
        `tray item ${label}`,
      ).click?.()
    },
    trayMenu: () => need(tray, 'tray icon').options.menu,
    clickNotification: (title) =>
      need(
        notifications.find((shown) => shown.title === title),
        `notification ${title}`,
      ).click?.(),
    changeKey: () => void (key = randomBytes(KEY_BYTES)),
    wakeUp: () => resumeListeners.forEach((listener) => listener()),
    loseWindows() {
      for (const window of windows.slice()) window.destroy()
      goneListeners.forEach((listener) => listener())
    },
  }
  return desktop
}
