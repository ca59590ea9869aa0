import { FRONT_MATTER_ENTRY, withoutFrontMatter } from './front-matter.ts'

const LIST_ITEM = /^\s*-\s+(.*\S)/
const NUMBER = /^-?\d+(?:\.\d+)?$/
const INLINE_ITEM = /"(?:\\.|[^"\\])*"(?=\s*(?:,|$))|'[^']*'(?=\s*(?:,|$))|[^,\s][^,]*/g

/** A text as it was before it was put in quotes. */
function readText(written: string): string {
  if (!/^"(?:\\.|[^"\\])*"$/.test(written)) return /^'(.*)'$/.exec(written)?.[1] ?? written
  try {
    return JSON.parse(written)
  } catch {
    // Written by hand, such as the path of a folder.
    return written.slice(1, -1).replaceAll('\\"', '"')
  }
}

function readValue(text: string): unknown {
  if (text.startsWith('[') && text.endsWith(']'))
    return Array.from(text.slice(1, -1).matchAll(INLINE_ITEM), ([item]) => readText(item.trim())).filter(Boolean)
  if (text === 'true' || text === 'false') return text === 'true'
  return NUMBER.test(text) ? Number(text) : readText(text)
}

/** What a note's front matter says, and the text below it. */
export function parseFrontMatter(text: string): { frontmatter: Record<string, unknown>; body: string } {
  const body = withoutFrontMatter(text)
  const frontmatter: Record<string, unknown> = Object.create(null)
  /** The list below a key without a value. */
  let list: string[] | null = null
  for (const line of text.slice(0, text.length - body.length).split(/\r?\n/)) {
    const [, key, value = ''] = FRONT_MATTER_ENTRY.exec(line) ?? []
    const item = LIST_ITEM.exec(line)?.[1]
    if (key) {
      list = value.trim() ? null : []
      frontmatter[key] = list ?? readValue(value.trim())
    } else if (item) list?.push(readText(item))
    // What is written below a key in any other way is no list.
    else if (line.trim()) list = null
  }
  return { frontmatter, body }
}
