import type { SlashCategory, SlashCommand, SlashRequest } from './slash-command.ts'

const score = (text: string, query: string, [equal, start, part]: readonly [number, number, number]) =>
  text === query ? equal : text.startsWith(query) ? start : text.includes(query) ? part : 0

function relevance({ trigger, title, keywords, priority = 0 }: SlashCommand, query: string): number {
  const ofKeywords = keywords.map((keyword) => score(keyword.toLowerCase(), query, [40, 20, 5]))
  return (
    score(trigger.toLowerCase(), query, [100, 50, 20]) +
    score(title.toLowerCase(), query, [30, 30, 10]) +
    ofKeywords.reduce((sum, one) => sum + one, 0) +
    priority
  )
}

export class SlashCommandRegistry {
  #commands = new Map<string, SlashCommand>()
  #listeners = new Set<() => void>()

  #notify() {
    for (const listener of this.#listeners) listener()
  }

  /** Adds a command. A command with the same id is replaced. */
  register(command: SlashCommand): void {
    this.registerAll([command])
  }
  registerAll(commands: readonly SlashCommand[]): void {
    for (const command of commands) this.#commands.set(command.id, command)
    this.#notify()
  }
  unregister(id: string): void {
    this.#commands.delete(id)
    this.#notify()
  }
  clear(): void {
    this.#commands.clear()
    this.#notify()
  }

  getAll = (): SlashCommand[] => [...this.#commands.values()]
  get = (id: string): SlashCommand | undefined => this.#commands.get(id)
  getByCategory = (category: SlashCategory): SlashCommand[] =>
    this.getAll().filter((command) => command.category === category)

  /**
   * Returns the best commands first. Commands with a priority are always included. The menu drops those that don't fit
   * the typed text.
   */
  search(query: string, request?: SlashRequest): SlashCommand[] {
    const available = this.getAll().filter((command) => !request || (command.isAvailable?.(request) ?? true))
    if (!query) return available
    const lower = query.toLowerCase()
    return available
      .map((command) => ({ command, relevance: relevance(command, lower) }))
      .filter((found) => found.relevance > 0)
      .sort((one, other) => other.relevance - one.relevance)
      .map(({ command }) => command)
  }

  /** Returns a function that removes the listener. */
  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }
}

export const slashCommandRegistry = new SlashCommandRegistry()
