import { TreeFragment, type ChangedRange, type Tree } from '@lezer/common'
import { StateField, type ChangeDesc, type Text } from '@codemirror/state'
import {
  findBlockNodes,
  frontMatterEnd,
  getDocText,
  linkReferenceOf,
  markdownDialectParser,
  parsedDocument,
  parseMarkdownDocument,
  syntaxTreeField,
  toSyntaxNodeTree,
  unitAfter,
  unitAt,
  unitsAround,
  type PlainSyntaxNode,
  type TextRange,
} from '#editor/dialect/index.ts'
import { findSpans, type InlineSpan } from './find-spans.ts'

/** A part of the masked text, parsed; positions in the tree count from `from`. */
export interface MaskedPart extends TextRange {
  text: string
  tree: Tree
}

interface Findings {
  /** Also references that nothing defines. */
  found: readonly InlineSpan[]
  consumed: readonly TextRange[]
  openMath: number | null
  metadataEnd: number
}

/** What the parser does not give as nodes in one version of a document, and the text without it. */
export class InlineAnalysis {
  readonly text: string
  /** As far as the document is parsed, this is analysed. */
  readonly documentTree: Tree
  readonly spans: readonly InlineSpan[]
  /** The first definition of a label counts. */
  readonly definitions: ReadonlyMap<string, InlineSpan>
  /** Where the spans may differ from those of the version before; null when all may. */
  readonly renewed: TextRange | null
  readonly findings: Findings
  #references: Map<string, string> | undefined
  #masked: string | undefined
  #tree: Tree | undefined
  #nodes: PlainSyntaxNode[] | undefined
  #part: MaskedPart | undefined

  constructor(text: string, documentTree: Tree, findings: Findings, renewed: TextRange | null) {
    this.text = text
    this.documentTree = documentTree
    this.findings = findings
    this.renewed = renewed
    const definitions = new Map<string, InlineSpan>()
    let dangling = false
    for (const span of findings.found) {
      if (span.kind === 'definition' && !definitions.has(span.label)) definitions.set(span.label, span)
      else if (span.kind === 'footnote') dangling = true
    }
    this.definitions = definitions
    const isDefined = (span: InlineSpan) => span.kind !== 'footnote' || definitions.has(span.label)
    this.spans = dangling ? findings.found.filter(isDefined) : findings.found
  }

  /** The spans that touch a range. */
  spansIn(from: number, to: number): readonly InlineSpan[] {
    const { spans } = this
    let low = 0
    let high = spans.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (spans[middle]!.to < from) low = middle + 1
      else high = middle
    }
    let end = low
    while (end < spans.length && spans[end]!.from <= to) end++
    return spans.slice(low, end)
  }

  #mask(from: number, to: number): string {
    let masked = ''
    let at = from
    for (const span of this.spansIn(from, to)) {
      const start = Math.max(span.from, at)
      const end = Math.min(span.to, to)
      if (end <= start) continue
      masked += this.text.slice(at, start) + this.text.slice(start, end).replace(/[^\n\r]/g, ' ')
      at = end
    }
    return masked + this.text.slice(at, to)
  }

  #parseMasked(from: number, to: number): MaskedPart {
    const text = this.#mask(from, to)
    const changes: ChangedRange[] = []
    if (from > 0) changes.push({ fromA: 0, toA: from, fromB: 0, toB: 0 })
    let last = from
    for (const span of this.spansIn(from, to)) {
      const start = Math.max(span.from, last)
      last = Math.min(span.to, to)
      if (last > start) changes.push({ fromA: start, toA: last, fromB: start - from, toB: last - from })
    }
    const { length } = this.documentTree
    if (to < length) changes.push({ fromA: to, toA: length, fromB: to - from, toB: to - from })
    const fragments = TreeFragment.applyChanges(TreeFragment.addTree(this.documentTree), changes)
    return { from, to, text, tree: markdownDialectParser.parse(text, fragments) }
  }

  /** The masked text around a range, parsed: all that is needed to draw a screenful of a long note. */
  maskedPart(from: number, to: number): MaskedPart {
    if (this.#part && this.#part.from <= from && this.#part.to >= to) return this.#part
    const part = unitsAround(this.documentTree, this.text, from, to)
    this.#part = this.spansIn(part.from, part.to).length
      ? this.#parseMasked(part.from, part.to)
      : { from: 0, to: this.documentTree.length, text: this.text, tree: this.documentTree }
    return this.#part
  }

  /** The addresses of "[label]: address" lines by normalised label; the first one counts. */
  get linkReferences(): ReadonlyMap<string, string> {
    if (this.#references) return this.#references
    const references = new Map<string, string>()
    if (this.text.includes(']:')) {
      for (const node of findBlockNodes(this.documentTree)) {
        if (node.name !== 'LinkReference') continue
        const definition = linkReferenceOf(node.tree, this.text, node.from)
        if (!definition || references.has(definition.label)) continue
        if (this.spansIn(node.from, node.to).some((span) => span.from < node.to && span.to > node.from)) continue
        references.set(definition.label, definition.url)
      }
    }
    return (this.#references = references)
  }

  /** The whole text with a blank for every character of a span. */
  get masked(): string {
    return (this.#masked ??= this.spans.length ? this.#mask(0, this.text.length) : this.text)
  }

  get tree(): Tree {
    return (this.#tree ??= this.spans.length ? this.#parseMasked(0, this.documentTree.length).tree : this.documentTree)
  }

  /** The nodes of the whole masked text. */
  get nodes(): readonly PlainSyntaxNode[] {
    return (this.#nodes ??= toSyntaxNodeTree(this.masked, this.tree))
  }
}

const analyses = new WeakMap<Text, InlineAnalysis>()

function analyzeAll(text: string, tree: Tree): InlineAnalysis {
  const metadataEnd = frontMatterEnd(text)
  const { spans, consumed, openMath } = findSpans(text, tree, 0, tree.length, metadataEnd)
  return new InlineAnalysis(text, tree, { found: spans, consumed, openMath, metadataEnd }, null)
}

interface Change {
  fromA: number
  toA: number
  fromB: number
  toB: number
}

/** Where both versions begin a unit of the same kind, from there on they are the same up to the next change. */
function unitsOfChange(before: InlineAnalysis, text: string, tree: Tree, change: Change): Change {
  let from = Math.min(change.fromA, change.fromB)
  for (;;) {
    const start = Math.min(
      unitAt(before.documentTree, before.text, from)?.from ?? 0,
      unitAt(tree, text, from)?.from ?? 0,
    )
    if (start === from) break
    from = start
  }
  const moved = change.toB - change.toA
  let old = unitAfter(before.documentTree, before.text, change.toA)
  let now = unitAfter(tree, text, change.toB)
  while (old && now && (old.from + moved !== now.from || old.kind !== now.kind)) {
    if (old.from + moved < now.from) old = unitAfter(before.documentTree, before.text, old.start)
    else now = unitAfter(tree, text, now.start)
  }
  if (!old || !now) return { fromA: from, toA: before.documentTree.length, fromB: from, toB: tree.length }
  return { fromA: from, toA: old.from, fromB: from, toB: now.from }
}

const shifted = <R extends TextRange>(range: R, by: number): R =>
  by === 0 ? range : { ...range, from: range.from + by, to: range.to + by }

const shiftedSpan = (span: InlineSpan, by: number): InlineSpan =>
  by === 0 ? span : { ...shifted(span, by), labelFrom: span.labelFrom + by }

/** Looks only at the units around a change, and at those that something reaches from there. */
function analyzeChange(before: InlineAnalysis, text: string, tree: Tree, change: Change): InlineAnalysis {
  const { findings } = before
  const moved = change.toB - change.toA
  let { fromA: from, toA, toB } = unitsOfChange(before, text, tree, change)

  // Typing in the front matter only moves its end; anything else may protect other text than before.
  const isInMetadata = change.toA < findings.metadataEnd
  const expected = findings.metadataEnd + (isInMetadata ? moved : 0)
  const mayMove = change.fromA <= findings.metadataEnd || /^(?:---|\.\.\.)/m.test(text.slice(from, toB))
  const metadataEnd = mayMove ? frontMatterEnd(text) : expected
  if (metadataEnd !== expected) return analyzeAll(text, tree)

  const earlier = [...findings.found, ...findings.consumed]
  for (;;) {
    // Whatever lies across an edge of the range has to be read anew as a whole.
    let isWider = false
    const widenTo = (end: number) => {
      if (end <= toB || toB === tree.length) return
      isWider = true
      toB = unitAfter(tree, text, end - 1)?.from ?? tree.length
      toA = toB - moved
    }
    const widenFrom = (start: number) => {
      if (start >= from) return
      isWider = true
      from = unitAt(tree, text, start)?.from ?? 0
    }
    for (const range of earlier) {
      if (range.from < toA && range.to > toA) widenTo(range.to + moved)
      const isBefore = range.from < from
      if (isBefore && range.to > from) widenFrom(range.from)
      // The lines after a footnote may have become a part of it.
      else if (isBefore && 'kind' in range && range.kind === 'definition' && !text.slice(range.to, from).trim()) {
        widenFrom(range.from)
      }
    }
    if (findings.openMath !== null && findings.openMath < from && text.slice(from, toB).includes('$$')) {
      widenFrom(findings.openMath)
    }
    if (isWider) continue

    const { spans, consumed, openMath, reach } = findSpans(text, tree, from, toB, metadataEnd)
    if (reach > toB && toB < tree.length) {
      widenTo(reach)
      continue
    }
    const join = <R extends TextRange>(old: readonly R[], fresh: readonly R[], shift: (range: R, by: number) => R): R[] => {
      const joined: R[] = []
      for (const range of old) if (range.to <= from) joined.push(range)
      for (const range of fresh) joined.push(range)
      for (const range of old) if (range.from >= toA) joined.push(shift(range, moved))
      return joined
    }
    let open = openMath
    if (open === null && findings.openMath !== null) {
      if (findings.openMath >= toA) open = findings.openMath + moved
      else if (findings.openMath < from) open = findings.openMath
    }
    return new InlineAnalysis(
      text,
      tree,
      {
        found: join(findings.found, spans, shiftedSpan),
        consumed: join(findings.consumed, consumed, shifted),
        openMath: open,
        metadataEnd,
      },
      { from, to: toB },
    )
  }
}

/**
 * The analysis of a document. Layers that are drawn while a note opens pass what has been parsed so far
 * (`parsedDocument`), so that a long note need not be read to its end first.
 */
export function analyzeInlineSpans(doc: Text, tree: Tree = parseMarkdownDocument(doc)): InlineAnalysis {
  const known = analyses.get(doc)
  if (known && known.documentTree.length >= tree.length) return known
  const text = getDocText(doc)
  let analysis: InlineAnalysis
  if (known) {
    // The last unit may have gone on behind the end of what was parsed.
    const from = unitAt(known.documentTree, text, known.documentTree.length)?.from ?? 0
    const toA = known.documentTree.length
    analysis = analyzeChange(known, text, tree, { fromA: from, toA, fromB: from, toB: tree.length })
  } else analysis = analyzeAll(text, tree)
  analyses.set(doc, analysis)
  return analysis
}

function changedHull(changes: ChangeDesc): Change {
  const hull = { fromA: Infinity, toA: 0, fromB: Infinity, toB: 0 }
  changes.iterChangedRanges((fromA, toA, fromB, toB) => {
    hull.fromA = Math.min(hull.fromA, fromA)
    hull.fromB = Math.min(hull.fromB, fromB)
    hull.toA = toA
    hull.toB = toB
  })
  return hull
}

/** Carries the analysis from one version to the next. */
export const inlineAnalysisField = StateField.define<InlineAnalysis>({
  create: (state) => analyzeInlineSpans(state.doc, parsedDocument(state.doc)),
  update(analysis, transaction) {
    const { newDoc, startState, state, changes } = transaction
    state.field(syntaxTreeField)
    if (transaction.docChanged && !analyses.has(newDoc)) {
      const before = analyses.get(startState.doc) ?? analysis
      analyses.set(newDoc, analyzeChange(before, getDocText(newDoc), parsedDocument(newDoc), changedHull(changes)))
    }
    return analyzeInlineSpans(newDoc, parsedDocument(newDoc))
  },
})
