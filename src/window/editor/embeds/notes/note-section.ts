import type { Text } from '@codemirror/state'
import { docOf, frontMatterEnd, getDocText, type PlainSyntaxNode } from '#editor/dialect/index.ts'
import { analyzeInlineSpans } from '../../extensions/inline/inline-analysis.ts'
import { slugifyHeading } from '../../extensions/links-and-menus/anchors.ts'

const headingLevel = ({ name }: PlainSyntaxNode) => Number(/^(?:ATX|Setext)Heading(\d)$/.exec(name)?.[1] ?? 0)

function headingText(heading: PlainSyntaxNode, text: string): string {
  const marks = heading.children.filter(({ name }) => name === 'HeaderMark')
  const opens = marks[0]?.from === heading.from
  const from = opens ? marks[0]!.to : heading.from
  const to = marks.length > (opens ? 1 : 0) ? marks.at(-1)!.from : heading.to
  return text.slice(from, to).replace(/[*_`]/g, '').trim()
}

function headingSection(blocks: readonly PlainSyntaxNode[], text: string, selector: string): string | null {
  const wanted = selector.trim().toLowerCase()
  const slug = slugifyHeading(selector)
  const isMeant = (block: PlainSyntaxNode) => {
    const title = headingText(block, text)
    return title.toLowerCase() === wanted || (slug !== '' && slugifyHeading(title) === slug)
  }
  const heading = blocks.find((block) => headingLevel(block) && isMeant(block))
  if (!heading) return null
  const isNext = (block: PlainSyntaxNode) =>
    block.from > heading.from && headingLevel(block) > 0 && headingLevel(block) <= headingLevel(heading)
  return text.slice(heading.from, blocks.find(isNext)?.from).trimEnd()
}

const withoutIds = new Set(['FencedCode', 'CodeBlock', 'HTMLBlock', 'LinkReference'])

function markedBlock(blocks: readonly PlainSyntaxNode[], text: string, masked: string, id: string): string | null {
  if (!/^[\w-]+$/.test(id)) return null
  const mark = new RegExp(`(?:^|[ \\t]+)\\^${id}[ \\t]*$`, 'm')
  const textOf = ({ from, to }: PlainSyntaxNode) => text.slice(from, to)
  for (const [index, block] of blocks.entries()) {
    if (withoutIds.has(block.name)) continue
    const found = mark.exec(masked.slice(block.from, block.to))
    if (!found) continue
    const own = textOf(block)
    // On a line of its own the mark belongs to the block before.
    if (own.trim() === `^${id}`) return index > 0 ? textOf(blocks[index - 1]!) : null
    return own.slice(0, found.index) + own.slice(found.index + found[0].length)
  }
  return null
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** Many embeds may show parts of one note. */
const bodies = new WeakMap<Text, Text>()

function bodyOf(note: Text): Text {
  let body = bodies.get(note)
  if (!body) bodies.set(note, (body = docOf(note.sliceString(frontMatterEnd(note)))))
  return body
}

/** The part of a note that an embed shows: all but the front matter, below a heading, or a marked block ("^id"). */
export function sectionOfNote(note: Text, encoded: string): string | null {
  const doc = bodyOf(note)
  const body = getDocText(doc)
  if (!encoded) return body
  const selector = decoded(encoded)
  const { nodes, masked } = analyzeInlineSpans(doc)
  return selector.startsWith('^')
    ? markedBlock(nodes, body, masked, selector.slice(1))
    : headingSection(nodes, body, selector)
}
