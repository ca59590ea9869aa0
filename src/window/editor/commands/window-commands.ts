import { getPlatformCapabilities } from '#core/platform/index.ts'
import { commandFor, runCommand, type CommandSource } from '#core/registry/commands.ts'
import { mainViews } from '#core/registry/views.ts'
import { navigationController } from '#core/workspace/index.ts'
import type { ViewId } from '#core/workspace/workspace-state.ts'
import { removeTypedCommand } from './replace-typed-command.ts'
import type { SlashCommand } from './slash-command.ts'

type Effect = Pick<SlashCommand, 'isAvailable' | 'execute'>

/** Runs a command of the window. The menu offers it once the window has a command with this id. */
export const windowCommand = (id: string, source: CommandSource): Effect => ({
  isAvailable: () => commandFor(id) !== undefined,
  async execute(context) {
    removeTypedCommand(context)
    await runCommand(id, source)
    return true
  },
})

export const sidePanel = (id: 'toggle-outline' | 'toggle-backlinks'): Effect => ({
  ...windowCommand(id, 'shortcut'),
  isAvailable: () => getPlatformCapabilities().editorSidePanels,
})

/** Shows a view. The menu offers it once the window has this view, and always offers the files. */
export const mainView = (id: string): Effect => ({
  isAvailable: () => id === 'files' || mainViews.find(id) !== undefined,
  execute(context) {
    removeTypedCommand(context)
    navigationController.setCurrentView(id as ViewId)
    return true
  },
})
