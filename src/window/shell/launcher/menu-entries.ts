import { uiController } from '#core/workspace/index.ts'
import { commandFor, type Command, type CommandMenuEntry } from '#core/registry/commands.ts'
import { useFeaturePulse } from './feature-pulse.ts'

export interface MenuCommand extends Command {
  menu: CommandMenuEntry
}

/** Shown as soon as the pointer comes near; the last one stands next to the round button. */
export const PRIMARY_ENTRIES = ['view-dashboard', 'view-tasks', 'view-chat']
/** Shown once the menu is open. */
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

/** The phone's own, smaller choice. */
export const QUICK_ACTIONS = ['view-reflection', 'view-tasks', 'view-diary', 'open-daily-note', 'new-diagram']

export const menuCommands = (ids: readonly string[]): MenuCommand[] =>
  ids.map(commandFor).filter((command): command is MenuCommand => command?.menu !== undefined)

const useNever = () => false

/** What an entry shows beside its name, and what a press does. */
export function useMenuCommand({ menu, run }: MenuCommand) {
  const { useIsActive = useNever, pulse = '', action } = menu
  const isActive = useIsActive()
  const { shouldPulse, dismiss } = useFeaturePulse(pulse)
  return {
    isActive,
    shouldPulse,
    press() {
      dismiss()
      if (action) uiController.floatingMenuAction(action)
      run('menu')
    },
  }
}
