import { uiController } from '#core/workspace/index.ts'
import { commandFor, type Command, type CommandMenuEntry } from '#core/registry/commands.ts'
import { useFeaturePulse } from './feature-pulse.ts'

export interface MenuCommand extends Command {
  menu: CommandMenuEntry
}

/** From the round button outwards. The first three are shown as soon as the pointer comes near. */
export const FLOATING_MENU = [
  'view-dashboard',
  'view-tasks',
  'view-chat',
  'open-toolbox',
  'record-voice',
  'view-reflection',
  'view-kanban',
  'toggle-scratchpad',
  'new-diagram',
  'open-daily-note',
  'view-diary',
]
export const PRIMARY_ENTRIES = 3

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
