import type { CommandCategory } from '#core/registry/commands.ts'
import { createListSearch, type ListMatches } from '#core/search/list-search.ts'
import { foldSearchText } from '#shared/search/index.ts'
import type { PaletteCommand } from './palette-commands.ts'

/** Returns the words with a blank before each. Plural and singular mean the same. */
const wordsOf = (text: string) =>
  foldSearchText(text)
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)
    .map((word) => ` ${word.replace(/(?<=\w{3})s$/, '')}`)

/** Whether a command has all typed words. In its description, "link" is not the beginning of "linked". */
function hasWords({ title, description = '', keywords = [], category }: PaletteCommand, typed: string): boolean {
  const names = wordsOf([title, ...keywords, category].join(' ')).join('')
  const described = new Set(wordsOf(description))
  return wordsOf(typed).every((word) => names.includes(word) || described.has(word))
}

/** Names that begin with the typed words come first, and then those that have them as whole words. */
function rankOf({ title }: PaletteCommand, typed: string): number {
  if (foldSearchText(title).startsWith(foldSearchText(typed))) return 0
  const words = new Set(wordsOf(title))
  return wordsOf(typed).every((word) => words.has(word)) ? 1 : 2
}

/** Returns a search that sorts the best matches first. Without words, it returns all commands. */
export function createCommandSearch(
  commands: readonly PaletteCommand[],
): (words: string) => ListMatches<PaletteCommand> {
  const search = createListSearch(
    commands,
    [{ name: 'title', weight: 3 }, 'description', 'keywords', 'category'],
    hasWords,
  )
  return (words) => {
    const { items, areGuesses } = search(words)
    const typed = words.trim()
    if (!typed) return { items, areGuesses }
    return { items: items.toSorted((one, other) => rankOf(one, typed) - rankOf(other, typed)), areGuesses }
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
