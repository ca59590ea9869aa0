import { TreeFragment, type ChangedRange, type Tree } from '@lezer/common'
import { RangeSet, RangeValue, StateField, type ChangeDesc, type Text } from '@codemirror/state'
import {
  changedHull,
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
import { findSpans, type FoundSpans, type InlineSpan } from './find-spans.ts'

/** A part of the masked text, parsed; positions in the tree count from `from`. */
export interface MaskedPart extends TextRange {
  tree: Tree
}

interface ParsedPart extends MaskedPart {
  text: string
}

/** What can be taken over from a text that begins and ends like the new one. */
function fragmentsBetween(last: ParsedPart, text: string): readonly TreeFragment[] {
  const shorter = Math.min(last.text.length, text.length)
  let start = 0
  while (start < shorter && last.text[start] === text[start]) start++
  let end = 0
  // The parser takes a first block over even when its indentation has changed.
  while (end < shorter - Math.max(start, 1) && last.text[last.text.length - 1 - end] === text[text.length - 1 - end])
    end++
  const change = { fromA: start, toA: last.text.length - end, fromB: start, toB: text.length - end }
  return TreeFragment.applyChanges(TreeFragment.addTree(last.tree), [change])
}

/**
 * What stands within a line is masked by a sign that means nothing. Blanks would turn a paragraph that begins with a
 * formula into indented code, and part a formula from the stars around it.
 */
function maskOf({ kind, display }: InlineSpan, text: string): string {
  const isBlock = kind === 'definition' || (kind === 'html' && display) || text.includes('\n')
  return text.replace(/[^\n\r]/g, isBlock ? ' ' : ',')
}

/** A span without its place: the places of all others move with an edit at hardly any cost. */
class PlacedSpan extends RangeValue {
  readonly span: InlineSpan
  constructor(span: InlineSpan) {
    super()
    this.span = span
  }
  at(from: number, to: number): InlineSpan {
    const { span } = this
    if (span.from === from && span.to === to) return span
    return { ...span, from, to, labelFrom: span.labelFrom + from - span.from }
  }
}
const placed = (span: InlineSpan) => new PlacedSpan(span).range(span.from, span.to)

/** Math over several lines that was dropped. */
class Consumed extends RangeValue {}
const consumedMath = new Consumed()

interface Findings {
  /** Includes references whose label is not defined. */
  spans: RangeSet<PlacedSpan>
  consumed: RangeSet<Consumed>
  openMath: number | null
  metadataEnd: number
}

/** What the parser does not give as nodes in one version of a document, and the text without it. */
export class InlineAnalysis {
  readonly doc: Text
  /** The tree of the parsed part of the document, which this analysis covers. */
  readonly documentTree: Tree
  /** The range in which the spans may differ from the previous version, or null if all of them may. */
  readonly renewed: TextRange | null
  readonly findings: Findings
  #spans: readonly InlineSpan[] | undefined
  #definitions: Map<string, InlineSpan> | undefined
  #references: Map<string, string> | undefined
  #masked: string | undefined
  #tree: Tree | undefined
  #nodes: PlainSyntaxNode[] | undefined
  #part: ParsedPart | undefined
  /** The last part of the previous version, most of which is still valid. */
  readonly #lastPart: ParsedPart | undefined

  constructor(doc: Text, documentTree: Tree, findings: Findings, renewed: TextRange | null, before?: InlineAnalysis) {
    this.doc = doc
    this.documentTree = documentTree
    this.findings = findings
    this.renewed = renewed
    this.#lastPart = before && (before.#part ?? before.#lastPart)
  }

  /** The first definition of a label counts. */
  get definitions(): ReadonlyMap<string, InlineSpan> {
    if (this.#definitions) return this.#definitions
    const definitions = new Map<string, InlineSpan>()
    for (const cursor = this.findings.spans.iter(); cursor.value; cursor.next()) {
      const { kind, label } = cursor.value.span
      if (kind === 'definition' && !definitions.has(label))
        definitions.set(label, cursor.value.at(cursor.from, cursor.to))
    }
    return (this.#definitions = definitions)
  }

  /** The spans that touch a range. */
  spansIn(from: number, to: number): readonly InlineSpan[] {
    const found: InlineSpan[] = []
    this.findings.spans.between(from, to, (start, end, value) => {
      if (value.span.kind === 'footnote' && !this.definitions.has(value.span.label)) return
      found.push(value.at(start, end))
    })
    return found
  }

  /** Whether a span lies over a part of a range. */
  isInSpan(from: number, to: number): boolean {
    return this.spansIn(from, to).some((span) => span.from < to && span.to > from)
  }

  get spans(): readonly InlineSpan[] {
    return (this.#spans ??= this.spansIn(0, this.doc.length))
  }

  #mask(from: number, to: number): string {
    let masked = ''
    let at = from
    for (const span of this.spansIn(from, to)) {
      const start = Math.max(span.from, at)
      const end = Math.min(span.to, to)
      if (end <= start) continue
      masked += this.doc.sliceString(at, start) + maskOf(span, this.doc.sliceString(start, end))
      at = end
    }
    return masked + this.doc.sliceString(at, to)
  }

  #parseMasked(from: number, to: number): Tree {
    const changes: ChangedRange[] = []
    if (from > 0) changes.push({ fromA: 0, toA: from, fromB: 0, toB: 0 })
    let last = from
    for (const span of this.spansIn(from, to)) {
      const start = Math.max(span.from, last)
      last = Math.max(last, Math.min(span.to, to))
      if (last > start) changes.push({ fromA: start, toA: last, fromB: start - from, toB: last - from })
    }
    const { length } = this.documentTree
    if (to < length) changes.push({ fromA: to, toA: length, fromB: to - from, toB: to - from })
    const fragments = TreeFragment.applyChanges(TreeFragment.addTree(this.documentTree), changes)
    return markdownDialectParser.parse(this.#mask(from, to), fragments)
  }

  /** The masked text around a range, parsed: all that is needed to draw a screenful of a long note. */
  maskedPart(from: number, to: number): MaskedPart {
    if (this.#part && this.#part.from <= from && this.#part.to >= to) return this.#part
    const range = unitsAround(this.documentTree, this.doc, from, to)
    if (!this.spansIn(range.from, range.to).length) {
      return { from: 0, to: this.documentTree.length, tree: this.documentTree }
    }
    const text = this.#mask(range.from, range.to)
    const last = this.#lastPart
    const tree =
      last && last.text.length < 2 * text.length
        ? markdownDialectParser.parse(text, fragmentsBetween(last, text))
        : this.#parseMasked(range.from, range.to)
    this.#part = { ...range, text, tree }
    return this.#part
  }

  /** The addresses of "[label]: address" lines by normalised label; the first one counts. */
  get linkReferences(): ReadonlyMap<string, string> {
    if (this.#references) return this.#references
    const references = new Map<string, string>()
    for (const { from, to, tree } of findBlockNodes(this.documentTree, 'LinkReference')) {
      const definition = linkReferenceOf(tree, this.doc.sliceString(from, to))
      if (!definition || references.has(definition.label) || this.isInSpan(from, to)) continue
      references.set(definition.label, definition.url)
    }
    return (this.#references = references)
  }

  /** The whole text with every character of a span masked. */
  get masked(): string {
    return (this.#masked ??= this.spans.length ? this.#mask(0, this.doc.length) : getDocText(this.doc))
  }

  get tree(): Tree {
    return (this.#tree ??= this.spans.length ? this.#parseMasked(0, this.documentTree.length) : this.documentTree)
  }

  /** The nodes of the whole masked text. */
  get nodes(): readonly PlainSyntaxNode[] {
    return (this.#nodes ??= toSyntaxNodeTree(this.masked, this.tree))
  }
}

const analyses = new WeakMap<Text, InlineAnalysis>()

function analyzeAll(doc: Text, tree: Tree): InlineAnalysis {
  const metadataEnd = frontMatterEnd(doc)
  const { spans, consumed, openMath } = findSpansIn(doc, tree, 0, tree.length, metadataEnd)
  const findings = {
    spans: RangeSet.of(spans.map(placed), true),
    consumed: RangeSet.of(
      consumed.map(({ from, to }) => consumedMath.range(from, to)),
      true,
    ),
    openMath,
    metadataEnd,
  }
  return new InlineAnalysis(doc, tree, findings, null)
}

/** The spans that begin in a part of a document. Reads all of its text only for what may end far away. */
function findSpansIn(doc: Text, tree: Tree, from: number, to: number, metadataEnd: number): FoundSpans {
  // With the next line: it shows whether a footnote goes on.
  const end = doc.lineAt(to).to
  const found = findSpans({ text: doc.sliceString(from, end), offset: from, tree, from, to, metadataEnd })
  if (!found.isCut || end === doc.length) return found
  return findSpans({ text: getDocText(doc), offset: 0, tree, from, to, metadataEnd })
}

/** A part of the version before, and what stands in its place now. */
type Change = ChangedRange

/**
 * Extends a change to whole units. Once both versions begin a unit of the same kind at the same place, they are equal
 * up to the next change.
 */
function unitsOfChange(before: InlineAnalysis, doc: Text, tree: Tree, change: Change): Change {
  let from = Math.min(change.fromA, change.fromB)
  for (;;) {
    const start = Math.min(unitAt(before.documentTree, before.doc, from)?.from ?? 0, unitAt(tree, doc, from)?.from ?? 0)
    if (start === from) break
    from = start
  }
  const moved = change.toB - change.toA
  let old = unitAfter(before.documentTree, before.doc, change.toA)
  let now = unitAfter(tree, doc, change.toB)
  while (old && now && (old.from + moved !== now.from || old.kind !== now.kind)) {
    if (old.from + moved < now.from) old = unitAfter(before.documentTree, before.doc, old.start)
    else now = unitAfter(tree, doc, now.start)
  }
  if (!old || !now) return { fromA: from, toA: before.documentTree.length, fromB: from, toB: tree.length }
  return { fromA: from, toA: old.from, fromB: from, toB: now.from }
}

/** Looks only at the units around a change, and at those that something reaches from there. */
function analyzeChange(
  before: InlineAnalysis,
  doc: Text,
  tree: Tree,
  change: Change,
  changes?: ChangeDesc,
): InlineAnalysis {
  const old = before.findings
  const moved = change.toB - change.toA
  let { fromB: from, toB: to } = unitsOfChange(before, doc, tree, change)

  // Typing in the front matter only moves its end; anything else may protect other text than before.
  const expected = old.metadataEnd + (change.toA < old.metadataEnd ? moved : 0)
  const mayMove = change.fromA <= old.metadataEnd || /^(?:---|\.\.\.)/m.test(doc.sliceString(from, to))
  const metadataEnd = mayMove ? frontMatterEnd(doc) : expected
  if (metadataEnd !== expected) return analyzeAll(doc, tree)

  for (;;) {
    // Whatever lay across an edge of the range has to be read anew as a whole.
    let isWider = false
    const widenTo = (end: number) => {
      if (end <= to || to === tree.length) return
      isWider = true
      to = unitAfter(tree, doc, end - 1)?.from ?? tree.length
    }
    const widenFrom = (start: number) => {
      if (start >= from) return
      isWider = true
      from = unitAt(tree, doc, start)?.from ?? 0
    }
    const oldTo = to - moved
    const widen = (start: number, end: number) => {
      if (start < oldTo && end > oldTo) widenTo(end + moved)
      if (start < from && end > from) widenFrom(start)
    }
    for (const edge of [from, oldTo]) {
      old.spans.between(edge, edge, widen)
      old.consumed.between(edge, edge, widen)
    }
    // The lines after a footnote may have become a part of it.
    let above = from
    while (above > 0 && !doc.lineAt(above - 1).text.trim()) above = doc.lineAt(above - 1).from
    old.spans.between(Math.max(0, above - 1), from, (start, end, { span }) => {
      if (span.kind === 'definition' && end < from) widenFrom(start)
    })
    if (old.openMath !== null && old.openMath < from && doc.sliceString(from, to).includes('$$'))
      widenFrom(old.openMath)
    if (isWider) continue

    const found = findSpansIn(doc, tree, from, to, metadataEnd)
    if (found.reach > to && to < tree.length) {
      widenTo(found.reach)
      continue
    }
    // What was deleted has shrunk to nothing.
    const isOutside = (start: number, end: number) => start < end && (start >= to || end <= from)
    const renew = { filter: isOutside, filterFrom: from, filterTo: to, sort: true }
    let { openMath } = found
    if (openMath === null && old.openMath !== null) {
      if (old.openMath < from) openMath = old.openMath
      else if (old.openMath >= to - moved) openMath = old.openMath + moved
    }
    const spans = changes ? old.spans.map(changes) : old.spans
    const consumed = changes ? old.consumed.map(changes) : old.consumed
    const findings = {
      spans: spans.update({ ...renew, add: found.spans.map(placed) }),
      consumed: consumed.update({
        ...renew,
        add: found.consumed.map((math) => consumedMath.range(math.from, math.to)),
      }),
      openMath,
      metadataEnd,
    }
    return new InlineAnalysis(doc, tree, findings, { from, to }, before)
  }
}

/**
 * The analysis of a document. Layers that are drawn while a note opens pass what has been parsed so far
 * (`parsedDocument`), so that a long note need not be read to its end first.
 */
export function analyzeInlineSpans(doc: Text, tree: Tree = parseMarkdownDocument(doc)): InlineAnalysis {
  const known = analyses.get(doc)
  if (known && known.documentTree.length >= tree.length) return known
  let analysis: InlineAnalysis
  if (known) {
    // The last unit may have gone on behind the end of what was parsed.
    const { length } = known.documentTree
    const from = unitAt(known.documentTree, doc, length)?.from ?? 0
    analysis = analyzeChange(known, doc, tree, { fromA: from, toA: length, fromB: from, toB: tree.length })
  } else analysis = analyzeAll(doc, tree)
  analyses.set(doc, analysis)
  return analysis
}

/** Carries the analysis from one version to the next. */
export const inlineAnalysisField = StateField.define<InlineAnalysis>({
  create: (state) => analyzeInlineSpans(state.doc, parsedDocument(state.doc)),
  update(analysis, transaction) {
    const { newDoc, startState, state, changes } = transaction
    state.field(syntaxTreeField)
    if (transaction.docChanged && !analyses.has(newDoc)) {
      const before = analyses.get(startState.doc) ?? analysis
      analyses.set(newDoc, analyzeChange(before, newDoc, parsedDocument(newDoc), changedHull(changes), changes))
    }
    return analyzeInlineSpans(newDoc, parsedDocument(newDoc))
  },
})
