import { localTextStorage } from '#core/platform/index.ts'

interface Use {
  count: number
  lastUsed: number
}

interface Uses {
  commands: Record<string, Use>
  lastDecay: number
}

const KEY = 'yorv-slash-command-frecency'
const DAY = 86_400_000
const KEPT_PER_DAY = 0.95
const LOWEST_COUNT = 0.1
const MOST_ENTRIES = 100

const isUse = (use: unknown): use is Use => {
  const { count, lastUsed } = Object(use) as Partial<Use>
  return Number.isFinite(count) && Number.isFinite(lastUsed)
}

function load(): Uses {
  const text = localTextStorage.get(KEY)
  if (text) {
    try {
      const { commands, lastDecay } = Object(JSON.parse(text)) as Partial<Uses>
      if (typeof commands === 'object' && commands && Number.isFinite(lastDecay)) {
        const known = Object.entries(commands).filter(([, use]) => isUse(use))
        return { commands: Object.fromEntries(known), lastDecay: lastDecay! }
      }
    } catch (error) {
      console.warn('[Frecency] Failed to load data:', error)
    }
  }
  return { commands: {}, lastDecay: Date.now() }
}

/** Returns how often a command was used. Older uses count less. */
export const slashCommandScore = ({ count, lastUsed }: Use): number =>
  count * KEPT_PER_DAY ** ((Date.now() - lastUsed) / DAY)

function decay({ commands, lastDecay }: Uses): Uses {
  const days = Math.trunc((Date.now() - lastDecay) / DAY)
  if (days < 1) return { commands, lastDecay }
  const decayed = Object.entries(commands).map(
    ([id, use]) => [id, { ...use, count: use.count * KEPT_PER_DAY ** days }] as const,
  )
  return {
    commands: Object.fromEntries(decayed.filter(([, { count }]) => count >= LOWEST_COUNT)),
    lastDecay: Date.now(),
  }
}

export function recordSlashCommandUse(id: string): void {
  const { commands, lastDecay } = decay(load())
  commands[id] = { count: (commands[id]?.count ?? 0) + 1, lastUsed: Date.now() }
  const kept = Object.entries(commands)
    .sort(([, one], [, other]) => slashCommandScore(other) - slashCommandScore(one))
    .slice(0, MOST_ENTRIES)
  const isSaved = localTextStorage.set(KEY, JSON.stringify({ commands: Object.fromEntries(kept), lastDecay }))
  if (!isSaved) console.warn('[Frecency] Failed to save data:', id)
}

/** Returns the score of each command, which is 0 for one that was never used. */
export function slashCommandScores(ids: readonly string[]): Map<string, number> {
  const { commands } = load()
  return new Map(ids.map((id) => [id, commands[id] ? slashCommandScore(commands[id]) : 0]))
}
