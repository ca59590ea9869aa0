import Fuse from 'fuse.js'
import type { CommandCategory } from '#core/registry/commands.ts'
import { once } from '#core/lib/once.ts'
import type { PaletteCommand } from './palette-commands.ts'

/** Returns a search that sorts the best matches first. Without words, it returns all commands. */
export function createCommandSearch(commands: readonly PaletteCommand[]): (words: string) => readonly PaletteCommand[] {
  const fuse = once(
    () =>
      new Fuse(commands, {
        keys: [{ name: 'title', weight: 3 }, 'description', 'keywords', 'category'],
        threshold: 0.4,
        ignoreLocation: true,
        includeScore: true,
      }),
  )
  return (words) => {
    const start = words.trim().toLowerCase()
    if (!start) return commands
    const found = fuse()
      .search(words)
      .map(({ item }) => item)
    // Names that begin with the words come first.
    const begins = ({ title }: PaletteCommand) => Number(title.toLowerCase().startsWith(start))
    return found.toSorted((one, other) => begins(other) - begins(one))
  }
}

export interface CommandGroup {
  category: CommandCategory
  commands: PaletteCommand[]
}

/** Groups commands by category, in the order in which the categories first occur. */
export function groupCommands(commands: readonly PaletteCommand[]): CommandGroup[] {
  const groups = new Map<CommandCategory, PaletteCommand[]>()
  for (const command of commands) {
    const group = groups.get(command.category)
    if (group) group.push(command)
    else groups.set(command.category, [command])
  }
  return [...groups].map(([category, inside]) => ({ category, commands: inside }))
}
