import { withoutFrontMatter } from './front-matter.ts'

const TAGS_LINE = /^tags?:(.*)$/
const LIST_ITEM = /^\s+-\s+(.*\S)/
const INLINE_TAG = /#(\p{L}[\p{L}\p{M}\p{N}_/-]*)/gu
/** Colour codes and short hashes. */
const HEX = /^[0-9a-f]{3,8}$/i

const plainTag = (item: string) => item.trim().replace(/^["']/, '').replace(/["']$/, '').replace(/^#/, '')

/** The tags of the front matter's "tags:" line, or of the indented list below it. */
function parseFrontMatterTags(frontMatter: string): string[] {
  const lines = frontMatter.split(/\r?\n/)
  const at = lines.findIndex((line) => TAGS_LINE.test(line))
  if (at === -1) return []
  const value = TAGS_LINE.exec(lines[at]!)![1]!.trim()
  if (value) return value.replace(/^\[/, '').replace(/\]$/, '').split(',').map(plainTag).filter(Boolean)
  const items: string[] = []
  for (const line of lines.slice(at + 1)) {
    const item = LIST_ITEM.exec(line)
    if (item) items.push(plainTag(item[1]!))
    else if (line.trim()) break
  }
  return items.filter(Boolean)
}

/** The distinct tags of a note in lower case, those of the front matter first. */
export function collectNoteTags(text: string): string[] {
  const body = withoutFrontMatter(text)
  const tags = new Set<string>()
  const add = (tag: string) => {
    if (!HEX.test(tag)) tags.add(tag.toLowerCase())
  }
  for (const tag of parseFrontMatterTags(text.slice(0, text.length - body.length))) add(tag)
  for (const match of body.matchAll(INLINE_TAG)) {
    if (match.index === 0 || /\s/.test(body[match.index - 1]!)) add(match[1]!)
  }
  return [...tags]
}
