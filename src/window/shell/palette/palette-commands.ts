import { allCommands, type Command, type CommandCategory } from '#core/registry/commands.ts'
import { filterCommandsByCapability } from '#core/platform/index.ts'

export interface PaletteCommand extends Command {
  category: CommandCategory
}

/** The order of commands in an empty search. All others follow in the order of their registration. */
const ORDER = [
  'get-started',
  'new-note',
  'quick-capture',
  'new-task',
  'open-brainstorm',
  'new-diagram',
  'record-voice',
  'open-daily-note',
  'log-mood',
  'mood-history',
  'open-templates',
  'insert-template',
  'extract-selection-to-new-note',
  'search-notes',
  'present-note',
  'export-presentation-pdf',
  'export-pdf',
  'export-html',
  'export-markdown',
  'print-note',
  'go-back',
  'go-forward',
  'view-files',
  'view-digest',
  'view-chat',
  'view-insight',
  'view-dashboard',
  'view-visual-maps',
  'view-diary',
  'toggle-outline',
  'toggle-backlinks',
  'open-settings',
  'split-right',
  'split-down',
  'close-split',
  'close-pane',
  'swap-panes',
  'move-tab-to-other-pane',
  'reset-split-divider',
  'focus-left-pane',
  'focus-right-pane',
  'zen-mode',
  'gsd-mode',
]
const places = new Map(ORDER.map((id, place) => [id, place]))
const placeOf = ({ id }: Command) => places.get(id) ?? ORDER.length

/** Returns the commands that are available now. */
export const paletteCommands = (): PaletteCommand[] =>
  filterCommandsByCapability(allCommands())
    .filter((command): command is PaletteCommand => command.category !== undefined && (command.isAvailable?.() ?? true))
    .sort((one, other) => placeOf(one) - placeOf(other))
