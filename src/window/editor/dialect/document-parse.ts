import { Tree, TreeFragment, type ChangedRange, type PartialParse } from '@lezer/common'
import { DocInput, ParseContext } from '@codemirror/language'
import { Facet, StateEffect, StateField, Text, type ChangeDesc } from '@codemirror/state'
import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view'
import { parseChange } from './parse-change.ts'
import { markdownDialectParser } from './parser.ts'

/** Longer notes are shown once their beginning is parsed. The rest is parsed while the window is idle. */
const longNote = 50_000
const firstPart = 12_000
const afterFirstFrame = 60
const sliceTime = 6

const texts = new WeakMap<Text, string>()
/** The syntax tree of each document. A tree that is shorter than its document covers only the beginning. */
const trees = new WeakMap<Text, Tree>()

/**
 * Returns the whole text of a document, and computes it once for each version. Code that runs at each key must read
 * single lines instead.
 */
export function getDocText(doc: Text): string {
  let text = texts.get(doc)
  if (text === undefined) texts.set(doc, (text = doc.toString()))
  return text
}

/**
 * Returns the document for a text with "\n" as line ends, and remembers the text, so that `getDocText` needn't join the
 * lines.
 */
export function docOf(text: string): Text {
  const doc = Text.of(text.split('\n'))
  texts.set(doc, text)
  return doc
}

function parseTo(doc: Text, to: number, fragments: readonly TreeFragment[], until = Infinity): Tree {
  const parse = markdownDialectParser.startParse(new DocInput(doc), fragments)
  if (to < doc.length) parse.stopAt(to)
  for (;;) {
    const tree = parse.advance()
    if (tree) {
      trees.set(doc, tree)
      return tree
    }
    if (parse.stoppedAt === null && performance.now() > until) parse.stopAt(parse.parsedPos)
  }
}

const fragmentsOf = (tree: Tree, doc: Text) => TreeFragment.addTree(tree, [], tree.length < doc.length)

/** Returns the document's tree as far as it is parsed, but at least up to the position `to`. */
export function parsedDocument(doc: Text, to = 0): Tree {
  const known = trees.get(doc)
  const wanted = doc.length <= longNote ? doc.length : Math.min(doc.length, Math.max(to, firstPart))
  if (known && (known.length >= to || known.length === doc.length)) return known
  return parseTo(doc, wanted, known ? fragmentsOf(known, doc) : [])
}

/**
 * Parses the whole document, once for each version. Code that runs while a note opens must use `parsedDocument`
 * instead.
 */
export const parseMarkdownDocument = (doc: Text): Tree => parsedDocument(doc, doc.length)

export function changedRanges(changes: ChangeDesc): ChangedRange[] {
  const ranges: ChangedRange[] = []
  changes.iterChangedRanges((fromA, toA, fromB, toB) => ranges.push({ fromA, toA, fromB, toB }))
  return ranges
}

/**
 * Sent when more of a long note has been parsed. Extensions that need the whole document then have to read it again.
 */
export const documentParsed = StateEffect.define<null>()

/** Returns one range around all changes. */
export function changedHull(changes: ChangeDesc): ChangedRange {
  const ranges = changedRanges(changes)
  const [first, last] = [ranges[0]!, ranges.at(-1)!]
  return { fromA: first.fromA, toA: last.toA, fromB: first.fromB, toB: last.toB }
}

/** Keeps the syntax tree up to date. After an edit, only the changed part is parsed again. */
export const syntaxTreeField = StateField.define<Tree>({
  create: (state) => parsedDocument(state.doc),
  update(tree, transaction) {
    const { startState, newDoc, changes } = transaction
    if (!transaction.docChanged) return trees.get(newDoc) ?? tree
    const known = trees.get(newDoc)
    if (known) return known
    const before = trees.get(startState.doc) ?? tree
    const isWhole = before.length === startState.doc.length
    const changed = isWhole ? parseChange(before, startState.doc, newDoc, changedHull(changes)) : null
    if (changed) {
      trees.set(newDoc, changed)
      return changed
    }
    const fragments = TreeFragment.applyChanges(fragmentsOf(before, startState.doc), changedRanges(changes))
    return parseTo(newDoc, isWhole ? newDoc.length : Math.max(changes.mapPos(before.length), firstPart), fragments)
  },
})

/** The editor's language asks for about this many characters at a time. */
const languageStep = 20_000

/**
 * Passes the existing tree to the editor's language. Each result is a new object, since the language adds data to it.
 */
class KnownParse implements PartialParse {
  readonly #doc: Text
  stoppedAt: number | null = null
  constructor(doc: Text) {
    this.#doc = doc
  }
  get parsedPos() {
    return parsedDocument(this.#doc).length
  }
  stopAt(position: number) {
    this.stoppedAt = position
  }
  advance(): Tree | null {
    const wanted = Math.min(this.stoppedAt ?? Infinity, this.#doc.length)
    const { type, children, positions, length, propValues } = parsedDocument(
      this.#doc,
      Math.min(wanted, this.parsedPos + languageStep),
    )
    return length < wanted ? null : new Tree(type, children, positions, length, propValues)
  }
}

/** The parser for the editor's language, which uses the existing tree, so that nothing is parsed twice. */
export const sharedDocumentParser = markdownDialectParser.configure({
  wrap(parse, input) {
    const state = ParseContext.get()?.state
    if (!state || !(input instanceof DocInput) || input.doc !== state.doc) return parse
    // The language may need the tree before the field has been created.
    state.field(syntaxTreeField, false)
    return new KnownParse(state.doc)
  },
})

/**
 * Functions that have to read the whole note. They get each newly parsed part, so that none has to wait for the whole
 * note.
 */
export const readAlong = Facet.define<(doc: Text, tree: Tree) => void>()

/** Parses the rest of a long note in small pieces. */
class ParseAhead {
  readonly #view: EditorView
  readonly #start: ReturnType<typeof setTimeout>
  #job: number | undefined
  /** Whether the first drawing covers only the beginning of the note, even if the rest has been parsed since. */
  #isPartial: boolean

  constructor(view: EditorView) {
    this.#view = view
    this.#isPartial = view.state.doc.length > longNote
    this.#start = setTimeout(() => this.#plan(), afterFirstFrame)
  }

  update(update: ViewUpdate) {
    if (update.docChanged) this.#plan()
  }

  #plan() {
    if (this.#job !== undefined || !this.#isPartial) return
    this.#job = requestIdleCallback((idle) => this.#work(idle), { timeout: 200 })
  }

  #work(idle: IdleDeadline) {
    this.#job = undefined
    const { doc } = this.#view.state
    const known = parsedDocument(doc)
    const time = Math.max(sliceTime, Math.min(idle.timeRemaining(), 2 * sliceTime))
    const tree = parseTo(doc, doc.length, fragmentsOf(known, doc), performance.now() + time)
    for (const read of this.#view.state.facet(readAlong)) read(doc, tree)
    if (tree.length < doc.length) return this.#plan()
    this.#isPartial = false
    this.#view.dispatch({ effects: documentParsed.of(null) })
  }

  destroy() {
    clearTimeout(this.#start)
    if (this.#job !== undefined) cancelIdleCallback(this.#job)
  }
}

export const parseAhead = ViewPlugin.fromClass(ParseAhead)
