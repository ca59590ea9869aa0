import { StateField, type Text } from '@codemirror/state'
import { changedHull, getDocText, parsedDocument, type TextRange } from '#editor/dialect/index.ts'
import { analyzeInlineSpans, type InlineAnalysis } from '../extensions/inline/inline-analysis.ts'

/** "![[target|alias]]" on one line, wherever it stands. */
export interface EmbedText extends TextRange {
  /** The target as it is written. */
  target: string
  alias: string | null
}

const pattern = /!\[\[([^\]|\n]{1,1000})(?:\|([^\]\n]{0,1000}))?\]\]/g
const known = new WeakMap<Text, readonly EmbedText[]>()

const embedTextsIn = (text: string, offset: number): EmbedText[] =>
  Array.from(text.matchAll(pattern), ({ 0: { length }, 1: target, 2: alias, index }) => {
    const from = offset + index
    return { from, to: from + length, target: target!, alias: alias || null }
  })

/** Returns all embeds of a document, including those in code and comments. */
export function embedTexts(doc: Text): readonly EmbedText[] {
  let found = known.get(doc)
  if (!found) known.set(doc, (found = embedTextsIn(getDocText(doc), 0)))
  return found
}

const movedBy = (by: number, embed: EmbedText): EmbedText =>
  by ? { ...embed, from: embed.from + by, to: embed.to + by } : embed

/** Reads only the lines that an edit has changed. */
export const embedTextField = StateField.define<readonly EmbedText[]>({
  create: ({ doc }) => embedTexts(doc),
  update(before, { docChanged, changes, newDoc }) {
    if (!docChanged || known.has(newDoc)) return embedTexts(newDoc)
    const change = changedHull(changes)
    const from = newDoc.lineAt(change.fromB).from
    const { to } = newDoc.lineAt(change.toB)
    const moved = change.toB - change.toA
    const found = [
      ...before.filter((embed) => embed.to <= from),
      ...embedTextsIn(newDoc.sliceString(from, to), from),
      ...before.filter((embed) => embed.from >= to - moved).map((embed) => movedBy(moved, embed)),
    ]
    known.set(newDoc, found)
    return found
  },
})

const closed = new Set(['FencedCode', 'CodeBlock', 'InlineCode', 'HTMLBlock', 'URL', 'LinkReference'])

function isEscaped(doc: Text, at: number): boolean {
  let backslashes = 0
  while (doc.sliceString(at - backslashes - 1, at - backslashes) === '\\') backslashes++
  return backslashes % 2 === 1
}

/** Each layer asks for them. */
const drawn = new WeakMap<InlineAnalysis, readonly EmbedText[]>()

/**
 * Returns the embeds that are drawn, without escaped ones and those in code, comments, HTML, math, footnotes or front
 * matter.
 */
export function drawnEmbedTexts(doc: Text): readonly EmbedText[] {
  const all = embedTexts(doc)
  if (!all.length) return all
  const tree = parsedDocument(doc)
  const analysis = analyzeInlineSpans(doc, tree)
  const known = drawn.get(analysis)
  if (known) return known
  const found = all.filter(({ from, to }) => {
    if (from < analysis.findings.metadataEnd || isEscaped(doc, from) || analysis.isInSpan(from, to)) return false
    for (let node = tree.resolveInner(from, 1); node.parent; node = node.parent) if (closed.has(node.name)) return false
    return true
  })
  drawn.set(analysis, found)
  return found
}
