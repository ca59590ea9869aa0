import type { EditorState } from '@codemirror/state'

const heading = /^#{1,6}(?=\s)/
const closingMarks = /(?<!#)#+$/
const headingId = /\{#([\w-]+)\}$/
const htmlAnchor = /<a\s[^>]{0,1000}?\b(?:id|name)\s*=\s*(?:"([^"]*)"|'([^']*)')/gi

export const slugifyHeading = (text: string): string =>
  text
    .toLowerCase()
    .trim()
    .replace(/[^a-z0-9_\s-]/g, '')
    .replace(/[\s_-]+/g, '-')
    .replace(/^-|-$/g, '')

function isAnchorLine(line: string, anchor: string, slug: string): boolean {
  const [marks] = heading.exec(line) ?? []
  if (marks) {
    const title = line.slice(marks.length).trim().replace(closingMarks, '').trimEnd()
    const text = title.replace(headingId, '').trimEnd()
    if (headingId.exec(title)?.[1] === anchor || text.toLowerCase() === anchor.toLowerCase()) return true
    // A heading without Latin letters has no slug, and neither is like another.
    return slug !== '' && slugifyHeading(text) === slug
  }
  return (
    line.includes('<') && [...line.matchAll(htmlAnchor)].some(([, double, single]) => (double ?? single) === anchor)
  )
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    // Note links hold headings as they are, such as "50% off".
    return text
  }
}

/** The line that "#anchor" leads to: a heading, an HTML anchor or, for "#^id", a marked block. */
export function findAnchorLine({ doc }: EditorState, encoded: string): number | null {
  const anchor = decoded(encoded)
  const slug = slugifyHeading(anchor)
  const isBlock = anchor.startsWith('^')
  if (!anchor || anchor === '^') return null
  let number = 0
  for (const line of doc.iterLines()) {
    number++
    if (isBlock ? line.trimEnd().endsWith(anchor) : isAnchorLine(line, anchor, slug)) return number
  }
  return null
}
