import { readFrontMatterTexts } from '#shared/markdown/index.ts'

const INLINE_TAG = /(?:^|\s)#([A-Za-z][\w/-]*)/g

/** The tags of a note as they are written, those of its front matter first. */
export function templateTagsOf(text: string | null): string[] {
  if (!text) return []
  const { tags = [] } = readFrontMatterTexts(text)
  const inline = Array.from(text.matchAll(INLINE_TAG), (match) => match[1]!)
  return [...new Set([tags].flat().filter(Boolean).concat(inline))]
}
