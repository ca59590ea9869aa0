import data from '@emoji-mart/data/sets/15/native.json'

export interface EmojiEntry {
  emoji: string
  /** The first is the main one. */
  shortcodes: string[]
  keywords: string[]
}

/** Names that people know from elsewhere. */
const moreShortcodes: Record<string, string> = { thinking: 'thinking_face', rofl: 'rolling_on_the_floor_laughing' }

function readKeywords(given: readonly string[]): string[] {
  const words = given.map((word) => word.toLowerCase().replace(/[\s-]+/g, '_'))
  return [...new Set(words)].filter((word) => /^[a-z0-9_+-]+$/.test(word))
}

function readCatalog(): EmojiEntry[] {
  const emojis: Record<string, { keywords: string[]; skins: { native: string }[] }> = data.emojis
  const aliases = new Map<string, string[]>()
  for (const [alias, id] of Object.entries({ ...data.aliases, ...moreShortcodes })) {
    aliases.set(id, [...(aliases.get(id) ?? []), alias])
  }
  const ids = new Set(data.categories.flatMap((category) => category.emojis))
  return [...ids].flatMap((id) => {
    const found = emojis[id]
    const emoji = found?.skins[0]?.native
    return found && emoji
      ? [{ emoji, shortcodes: [id, ...(aliases.get(id) ?? [])], keywords: readKeywords(found.keywords) }]
      : []
  })
}

export const emojiCatalog: readonly EmojiEntry[] = readCatalog()

export const emojiByShortcode: ReadonlyMap<string, EmojiEntry> = new Map(
  emojiCatalog.flatMap((entry) => entry.shortcodes.map((shortcode) => [shortcode, entry])),
)
