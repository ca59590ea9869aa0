export { pastePlainText } from './paste-plain-text.ts'
export type { SlashCommand, SlashCommandContext } from './slash-command.ts'
export { slashCommandRegistry } from './slash-command-registry.ts'
export { slashCommandSource } from './slash-command-source.ts'
