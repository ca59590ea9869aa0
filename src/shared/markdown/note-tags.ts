import { withoutFrontMatter } from './front-matter.ts'
import { readFrontMatterTexts } from './read-front-matter.ts'

const INLINE_TAG = /#(\p{L}[\p{L}\p{M}\p{N}_/-]*)/gu
/** Colour codes and short hashes. */
const HEX = /^[0-9a-f]{3,8}$/i

const plainTag = (item: string) =>
  item
    .trim()
    .replace(/^(?:-\s+)?["']?/, '')
    .replace(/["']$/, '')
    .replace(/^#/, '')

/** What isn't a list is split like one, also when its bracket is never closed. */
function frontMatterTags(text: string): string[] {
  const { tag = [], tags = [] } = readFrontMatterTexts(text)
  return [tag, tags]
    .flatMap((written) => (Array.isArray(written) ? written : written.replace(/^\[|\]$/g, '').split(/[,\n]/)))
    .map(plainTag)
    .filter(Boolean)
}

/** The distinct tags of a note in lower case, those of the front matter first. */
export function collectNoteTags(text: string): string[] {
  const body = withoutFrontMatter(text)
  const tags = new Set<string>()
  const add = (tag: string) => {
    if (!HEX.test(tag)) tags.add(tag.toLowerCase())
  }
  for (const tag of frontMatterTags(text)) add(tag)
  for (const match of body.matchAll(INLINE_TAG)) {
    if (match.index === 0 || /\s/.test(body[match.index - 1]!)) add(match[1]!)
  }
  return [...tags]
}
