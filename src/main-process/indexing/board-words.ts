const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** A file may hold anything, so nothing is certain about its items. */
type Item = Record<string, unknown> | null
const itemsOf = (list: unknown) => (Array.isArray(list) ? (list as Item[]) : [])

/** Other notes are known by their title. A file that a card shows must not be deleted as one that nobody uses. */
function addressOf(card: Item): unknown {
  const ref = card?.['ref'] as Item | undefined
  return card?.['type'] === 'note' ? null : (ref?.['vaultPath'] ?? ref?.['path'] ?? ref?.['url'])
}

/** The words of a board's cards and connections, and the files and pages that it shows. */
export function boardWords(text: string): string {
  try {
    const board = JSON.parse(text) as Item
    const cards = itemsOf(board?.['nodes']).map((card) => [card?.['title'], card?.['text'], addressOf(card)])
    const labels = itemsOf(board?.['edges']).map((edge) => [edge?.['label']])
    const paragraphs = [...cards, ...labels].map((texts) => texts.filter(isText).join('\n'))
    return paragraphs.filter(isText).join('\n\n')
  } catch {
    return ''
  }
}
