import { FRONT_MATTER_ENTRY, withoutFrontMatter } from './front-matter.ts'

const LIST_ITEM = /^\s*-\s+(.*\S)/
const NUMBER = /^-?\d+(?:\.\d+)?$/

const withoutQuotes = (text: string) => /^(["'])(.*)\1$/.exec(text)?.[2] ?? text

function readValue(text: string): unknown {
  if (text.startsWith('[') && text.endsWith(']')) {
    const items = text.slice(1, -1).split(',')
    return items.map((item) => withoutQuotes(item.trim())).filter(Boolean)
  }
  if (text === 'true' || text === 'false') return text === 'true'
  return NUMBER.test(text) ? Number(text) : withoutQuotes(text)
}

/** What a note's front matter says, and the text below it. */
export function parseFrontmatter(text: string): { frontmatter: Record<string, unknown>; body: string } {
  const body = withoutFrontMatter(text)
  const frontmatter: Record<string, unknown> = Object.create(null)
  /** The entry that may go on in a list below it. */
  let open: { key: string; items: string[] } | null = null
  for (const line of text.slice(0, text.length - body.length).split(/\r?\n/)) {
    const [, key, value = ''] = FRONT_MATTER_ENTRY.exec(line) ?? []
    const item = LIST_ITEM.exec(line)?.[1]
    if (key) {
      frontmatter[key] = readValue(value.trim())
      open = value.trim() ? null : { key, items: [] }
    } else if (open && item) {
      open.items.push(withoutQuotes(item))
      frontmatter[open.key] = open.items
    } else open = null
  }
  return { frontmatter, body }
}
