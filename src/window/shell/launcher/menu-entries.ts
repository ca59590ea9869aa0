import { uiController } from '#core/workspace/index.ts'
import { commandFor, type Command, type CommandMenuEntry } from '#core/registry/commands.ts'
import { useFeaturePulse } from './feature-pulse.ts'

export interface MenuCommand extends Command {
  menu: CommandMenuEntry
}

/** Commands that appear when the pointer is near the round button; the last one is next to it. */
export const PRIMARY_ENTRIES = ['view-dashboard', 'view-tasks', 'view-chat']
/** Commands that appear when the menu is open. */
export const SECONDARY_ENTRIES = [
  'open-toolbox',
  'record-voice',
  'view-reflection',
  'view-kanban',
  'toggle-scratchpad',
  'new-diagram',
  'open-daily-note',
  'view-diary',
]

/** Commands in the quick actions of the phone. */
export const QUICK_ACTIONS = ['view-reflection', 'view-tasks', 'view-diary', 'open-daily-note', 'new-diagram']

export const menuCommands = (ids: readonly string[]): MenuCommand[] =>
  ids.map(commandFor).filter((command): command is MenuCommand => command?.menu !== undefined)

const useNever = () => false

/** Returns whether an entry is active and glows, and what a click on it does. */
export function useMenuCommand(command: MenuCommand) {
  const { useIsActive = useNever, pulse = '', action } = command.menu
  const isActive = useIsActive()
  const { shouldPulse, dismiss } = useFeaturePulse(pulse)
  return {
    isActive,
    shouldPulse,
    press() {
      dismiss()
      if (action) uiController.floatingMenuAction(action)
      command.run('menu')
    },
  }
}
