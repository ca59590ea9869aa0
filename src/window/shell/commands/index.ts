import { registerCommands } from '#core/registry/commands.ts'
import { NOTE_COMMANDS } from './note-commands.ts'
import { PANE_COMMANDS } from './pane-commands.ts'
import { WORKSPACE_COMMANDS } from './workspace-commands.ts'

registerCommands([...NOTE_COMMANDS, ...WORKSPACE_COMMANDS, ...PANE_COMMANDS])
