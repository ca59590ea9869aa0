import type { OutlineHeading } from '#core/workspace/index.ts'

const heading = /^(#{1,6})[^\S\n](.+)$/gm

export function extractOutlineHeadings(text: string): OutlineHeading[] {
  const headings: OutlineHeading[] = []
  let line = 1
  let counted = 0
  for (const { 1: marks, 2: title, index } of text.matchAll(heading)) {
    for (let end = text.indexOf('\n', counted); end >= 0 && end < index; end = text.indexOf('\n', counted)) {
      line++
      counted = end + 1
    }
    headings.push({ level: marks!.length, text: title!.trim(), line })
  }
  return headings
}
