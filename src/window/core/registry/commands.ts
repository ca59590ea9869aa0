import type { LucideIcon } from 'lucide-react'
import type { ShortcutId } from '#shared/settings/index.ts'
import type { WindowEventName, WindowEvents } from './window-events.ts'

export type CommandCategory = 'file' | 'navigation' | 'view' | 'panel' | 'edit' | 'ai'

/** What started a command. */
export type CommandSource = 'palette' | 'shortcut' | 'menu' | 'event'

/** Events without a payload. */
type SignalName = { [Name in WindowEventName]: WindowEvents[Name] extends undefined ? Name : never }[WindowEventName]

/** How the floating menu and the phone's quick actions show a command. */
export interface CommandMenuEntry {
  /** Shorter than the title. */
  label: string
  /** If it differs from the palette's. */
  icon?: LucideIcon
  /** The action's name in telemetry; without it, `run` has to send the event. */
  action?: string
  /** A hook: returns whether the entry's view is open. */
  useIsActive?(): boolean
  /** Id of the feature, whose entry glows until the user has tried it. */
  pulse?: string
  tourTarget?: string
}

/**
 * An action of the user. The palette, the keyboard shortcuts, the floating menu and the window events offer every
 * registered command, and nothing else.
 */
export interface Command {
  /** Telemetry uses this id, too, so it must never change. */
  id: string
  title: string
  description?: string
  icon?: LucideIcon
  /** Synonyms for the palette's search. */
  keywords?: readonly string[]
  /** The palette leaves out commands without one. */
  category?: CommandCategory
  /** The configurable shortcut that runs it. */
  shortcut?: ShortcutId
  /** A key combination that is only displayed, because other code handles it and the user can't change it. */
  fixedKeys?: string
  /** A window event that runs it. */
  event?: SignalName
  menu?: CommandMenuEntry
  /** Checked each time, for conditions such as an open note or a selection. */
  isAvailable?(): boolean
  /** Each of several quick presses of its shortcut is meant, as for a button with `data-repeats`. */
  repeats?: boolean
  /** What it opens is there for a moment, and the user then goes on where they were: the open dialogs stay below it. */
  leadsBack?: boolean
  /** Load code that only the command needs with `import()`, so that the first frame does not wait for it. */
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

/** Undefined if it isn't registered or isn't available now. */
export const commandFor = (id: string): Command | undefined => offered(commands.get(id))
export const commandForShortcut = (id: ShortcutId): Command | undefined => offered(byShortcut.get(id))

/** Does nothing if the command isn't registered or available. */
export const runCommand = (id: string, from: CommandSource): unknown => commandFor(id)?.run(from)

/** In the order of registration, including those that aren't available now. */
export const allCommands = (): Command[] => [...commands.values()]
