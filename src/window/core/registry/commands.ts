import type { ShortcutId } from '#shared/settings/index.ts'
import type { IconShape } from '../ui/parts/icon.tsx'
import type { WindowEventName, WindowEvents } from './window-events.ts'

export type CommandCategory = 'file' | 'navigation' | 'view' | 'panel' | 'edit' | 'ai'

/** What started a command. */
export type CommandSource = 'palette' | 'shortcut' | 'menu' | 'event'

/** Events that bring nothing but the wish. */
type SignalName = { [Name in WindowEventName]: WindowEvents[Name] extends undefined ? Name : never }[WindowEventName]

/** How the floating menu and the phone's quick actions show a command. */
export interface CommandMenuEntry {
  /** Shorter than the title. */
  label: string
  /** Where the menu has another icon than the palette. */
  icon?: IconShape
  /** The action's name in telemetry; a command without one reports by itself. */
  action?: string
  /** A hook: whether the entry leads to what is on show already. */
  useIsActive?(): boolean
  /** The feature that glows while it is new and untried. */
  pulse?: string
  /** The menu stays open, so that the same place leads back. */
  staysOpen?: boolean
  tourTarget?: string
}

/**
 * Something the user can ask for. The palette, the keys, the floating menu and the window events offer whatever is
 * registered; a command of a missing feature is simply not registered.
 */
export interface Command {
  /** One name everywhere, also in telemetry; it never changes. */
  id: string
  title: string
  description?: string
  icon?: IconShape
  /** Other words that people look for. */
  keywords?: readonly string[]
  /** The palette lists only commands that have one. */
  category?: CommandCategory
  /** The row of the shortcut table whose keys run it. */
  shortcut?: ShortcutId
  /** Keys that run it from outside the window, and that can't be changed: only shown. */
  fixedKeys?: string
  /** Sent by another part of the window to run it. */
  event?: SignalName
  menu?: CommandMenuEntry
  /** For what changes while the window is open: a note is open, a text is selected. */
  isAvailable?(): boolean
  /** Load what is only needed now with `import()`: registering a command must not delay the first frame. */
  run(from: CommandSource): unknown
}

const commands = new Map<string, Command>()
const byShortcut = new Map<ShortcutId, Command>()

export function registerCommand(command: Command): void {
  commands.set(command.id, command)
  if (command.shortcut) byShortcut.set(command.shortcut, command)
}
export const registerCommands = (list: readonly Command[]): void => list.forEach(registerCommand)

const offered = (command: Command | undefined) => (command && (command.isAvailable?.() ?? true) ? command : undefined)

/** Undefined for one that isn't registered, or can't be run now. */
export const commandFor = (id: string): Command | undefined => offered(commands.get(id))
export const commandForShortcut = (id: ShortcutId): Command | undefined => offered(byShortcut.get(id))

/** Does nothing when the command isn't offered. */
export const runCommand = (id: string, from: CommandSource): unknown => commandFor(id)?.run(from)

/** In the order in which they were registered, with those that can't be run now. */
export const allCommands = (): Command[] => [...commands.values()]
