import { localTextStorage, type TextStorage } from '#core/platform/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'

export interface EmojiUsage {
  /** Shortcodes, the latest first. */
  recents: string[]
  frequency: Record<string, number>
}

const KEY = 'yorv.emoji-autocomplete-usage.v1'
const EMOJI_RECENTS_LIMIT = 50
const EMOJI_FREQUENCY_LIMIT = 300
const KEPT_FREQUENCIES = 200

function readUsage(text: string | null): EmojiUsage {
  try {
    const { recents, frequency } = JSON.parse(text ?? '') as Partial<Record<keyof EmojiUsage, unknown>>
    const counted = Object.entries(Object(frequency) as object).filter(
      ([, count]) => Number.isFinite(count) && count > 0,
    )
    return {
      recents: (Array.isArray(recents) ? recents : [])
        .filter((one) => typeof one === 'string')
        .slice(0, EMOJI_RECENTS_LIMIT),
      frequency: Object.fromEntries(counted.slice(0, EMOJI_FREQUENCY_LIMIT)),
    }
  } catch {
    return { recents: [], frequency: {} }
  }
}

export function createEmojiUsageStore(storage: TextStorage = localTextStorage) {
  let usage = readUsage(storage.get(KEY))

  /** Keeps the emoji that were used last, and then those used most. */
  function trim(frequency: EmojiUsage['frequency'], recents: readonly string[]): EmojiUsage['frequency'] {
    const counts = Object.entries(frequency)
    if (counts.length <= EMOJI_FREQUENCY_LIMIT) return frequency
    const recent = new Set(recents)
    counts.sort(([one, count], [other, otherCount]) => +recent.has(other) - +recent.has(one) || otherCount - count)
    return Object.fromEntries(counts.slice(0, KEPT_FREQUENCIES))
  }

  return {
    snapshot: (): EmojiUsage => structuredClone(usage),
    record(shortcode: string): void {
      if (!/^[a-z0-9_+-]+$/.test(shortcode)) return
      const recents = [shortcode, ...usage.recents.filter((one) => one !== shortcode)].slice(0, EMOJI_RECENTS_LIMIT)
      const frequency = { ...usage.frequency, [shortcode]: (usage.frequency[shortcode] ?? 0) + 1 }
      usage = { recents, frequency: trim(frequency, recents) }
      storage.set(KEY, JSON.stringify(usage))
    },
    clear(): void {
      usage = readUsage(null)
      storage.set(KEY, JSON.stringify(usage))
    },
  }
}

export const emojiUsageStore = createEmojiUsageStore()

export function recordEmojiUse(shortcode: string, mainShortcode: string): void {
  emojiUsageStore.record(mainShortcode)
  trackEvent('emoji_autocomplete_inserted', { shortcode })
}
