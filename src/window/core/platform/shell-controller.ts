import type { AppBridge } from '#shared/channels/index.ts'
import { getPlatformPort, resolvePort, type PortOptions } from './platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { bindPort } from './bind-port.ts'

const SHELL_MEMBERS = [
  'openExternal',
  'showInFinder',
  'setFullScreen',
  'windowMinimize',
  'windowMaximize',
  'windowClose',
  'showConfirmDialog',
  'showContextMenu',
  'showMultiContextMenu',
  'showTabContextMenu',
  'showEditorContextMenu',
  'showWikilinkContextMenu',
  'startNativeDrag',
  'changeLanguage',
  'onContextMenuCommand',
  'onMultiContextMenuCommand',
  'onTabContextMenuCommand',
  'onEditorContextMenuCommand',
  'onWikilinkContextMenuCommand',
  'onFullScreenChanged',
  'onOpenSettings',
  'onTriggerCloseActiveTab',
  'onTriggerGSDMode',
] as const satisfies readonly (keyof AppBridge)[]

/** What the desktop does for the window, besides data. Any member may be missing. */
export type ShellPort = Partial<Pick<AppBridge, (typeof SHELL_MEMBERS)[number]>>

export const getShellPort = (): ShellPort => getPlatformPort<ShellPort>('shell') ?? findAppBridge() ?? {}

type Member = keyof ShellPort
type Arguments<Name extends Member> = Parameters<NonNullable<ShellPort[Name]>>

const logFailure = (name: string) => (error: unknown) => console.error(`[shell] ${name} failed:`, error)

/** Calls a member of the bridge, and returns whether the bridge has it. */
const request =
  <Name extends Member>(name: Name) =>
  (port: ShellPort, ...args: Arguments<Name>): boolean => {
    const call = port[name] as ((...args: Arguments<Name>) => unknown) | undefined
    if (!call) return false
    Promise.resolve(call(...args)).catch(logFailure(name))
    return true
  }

const subscribe =
  <Name extends Extract<Member, `on${string}`>>(name: Name) =>
  (port: ShellPort, ...args: Arguments<Name>): (() => void) => {
    const call = port[name] as ((...args: Arguments<Name>) => () => void) | undefined
    return call?.(...args) ?? (() => {})
  }

let tellUnopened = (_url: string) => {}

/** Calls the listener with each address that no program has opened. */
export function onUnopenedAddress(listener: (url: string) => void): void {
  tellUnopened = listener
}

const shellOperations = {
  openExternal(port: ShellPort, url: string): boolean {
    if (port.openExternal) {
      port.openExternal(url).then((isOpen) => isOpen || tellUnopened(url), logFailure('openExternal'))
      return true
    }
    if (/^(?:https?|mailto|tel):/i.test(url)) window.open(url, '_blank', 'noopener')
    else tellUnopened(url)
    return false
  },
  showInFinder: async (port: ShellPort, path: string): Promise<boolean> => (await port.showInFinder?.(path)) ?? false,
  setFullScreen: async (port: ShellPort, on: boolean): Promise<void> => port.setFullScreen?.(on),
  /** The number of the pressed button: 0 cancels, 1 confirms. */
  showConfirmDialog: async (
    port: ShellPort,
    question: { title: string; message: string; buttons?: string[] },
  ): Promise<number | null> => (await port.showConfirmDialog?.(question)) ?? null,
  minimize: async (port: ShellPort): Promise<void> => port.windowMinimize?.(),
  maximize: async (port: ShellPort): Promise<void> => port.windowMaximize?.(),
  close: async (port: ShellPort, keepRunning?: boolean): Promise<void> => port.windowClose?.(keepRunning),

  // A caller that gets false keeps the right click for a menu of its own.
  showContextMenu: request('showContextMenu'),
  showMultiContextMenu: request('showMultiContextMenu'),
  showTabContextMenu: request('showTabContextMenu'),
  showEditorContextMenu: request('showEditorContextMenu'),
  showWikilinkContextMenu: request('showWikilinkContextMenu'),
  startNativeDrag: request('startNativeDrag'),
  changeLanguage: request('changeLanguage'),

  onContextMenuCommand: subscribe('onContextMenuCommand'),
  onMultiContextMenuCommand: subscribe('onMultiContextMenuCommand'),
  onTabContextMenuCommand: subscribe('onTabContextMenuCommand'),
  onEditorContextMenuCommand: subscribe('onEditorContextMenuCommand'),
  onWikilinkContextMenuCommand: subscribe('onWikilinkContextMenuCommand'),
  onFullScreenChanged: subscribe('onFullScreenChanged'),
  onOpenSettings: subscribe('onOpenSettings'),
  onTriggerCloseActiveTab: subscribe('onTriggerCloseActiveTab'),
  onTriggerGSDMode: subscribe('onTriggerGSDMode'),
}

export const createShellController = (options: PortOptions<ShellPort> = {}) =>
  bindPort(shellOperations, () => resolvePort(options, getShellPort))

export const shellController = createShellController()
