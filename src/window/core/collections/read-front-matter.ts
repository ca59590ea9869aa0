import { frontMatterOf } from '#shared/markdown/index.ts'

const KEY_LINE = /^([\p{L}\p{M}\p{N}_][\p{L}\p{M}\p{N}_-]*):(?:[ \t]+(.*))?$/u
const LIST_ITEM = /^\s*-(?: (.*))?$/
const NUMBER = /^-?(?:0|[1-9]\d{0,14})(?:\.\d+)?$/
/** A comma within quotes separates nothing; an apostrophe within a word is no quote. */
const FLOW_ITEM = /\s*(?:"(?:\\.|[^"\\])*"|'(?:[^']|'')*')(?=\s*(?:,|$))|[^,]+/g
const NOT_PLAIN =
  /^[^a-z0-9\u00C0-\u{10FFFF}]|[:#[\]{},&*!|>%`"'@\p{Cc}]|\s$|^(?:true|false|yes|no|null|-?\d+(?:\.\d+)?|)$/iu

/** A text as a value of front matter, in quotes where it would read back as something else. */
export const yamlScalar = (text: string): string => (NOT_PLAIN.test(text) ? JSON.stringify(text) : text)

function parseYamlScalar(written: string): unknown {
  const text = written.trim()
  if (/^".*"$/s.test(text)) {
    try {
      return JSON.parse(text)
    } catch {
      return text.slice(1, -1)
    }
  }
  if (/^'.*'$/s.test(text)) return text.slice(1, -1).replaceAll("''", "'")
  // A link without quotes, as people write it.
  if (/^\[\[[^[\]]*\]\]$/.test(text)) return text
  if (/^\[.*\]$/s.test(text))
    return (text.slice(1, -1).match(FLOW_ITEM) ?? []).filter((item) => item.trim()).map(parseYamlScalar)
  const bare = text.replace(/\s#.*$/s, '')
  if (bare !== text) return parseYamlScalar(bare)
  if (/^(?:true|false)$/i.test(text)) return text.toLowerCase() === 'true'
  if (/^(?:null|~|)$/i.test(text)) return null
  return NUMBER.test(text) ? Number(text) : text
}

function readValue(inline: string, below: readonly string[]): unknown {
  if (inline && inline !== '|' && inline !== '>') return parseYamlScalar(inline)
  if (!below.length) return null
  const items = below.map((line) => LIST_ITEM.exec(line))
  if (items.every((item) => item !== null)) return items.map(([, item = '']) => parseYamlScalar(item))
  return below.map((line) => line.trim()).join(inline === '>' ? ' ' : '\n')
}

/** What a note's front matter says, with typed values and texts of several lines. */
export function readFrontMatter(text: string): Record<string, unknown> {
  const found = new Map<string, { inline: string; below: string[] }>()
  let last: { inline: string; below: string[] } | undefined
  const lines = frontMatterOf(text).trimEnd().split(/\r?\n/).slice(1, -1)
  for (const line of lines.map((written) => written.trimEnd())) {
    const [, key, inline = ''] = KEY_LINE.exec(line) ?? []
    if (key) found.set(key, (last = { inline: inline.trim(), below: [] }))
    else if (line && !line.startsWith('#')) last?.below.push(line)
  }
  return Object.fromEntries(Array.from(found, ([key, { inline, below }]) => [key, readValue(inline, below)]))
}
