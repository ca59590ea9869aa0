import { TreeFragment, type ChangedRange, type Tree } from '@lezer/common'
import { StateEffect, StateField, type ChangeDesc, type ChangeSet, type Text } from '@codemirror/state'
import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view'
import { markdownDialectParser } from './parser.ts'

/** So much of a long note is parsed before it shows; the rest follows while the window has nothing to do. */
const parsedAtOnce = 60_000
const sliceTime = 6

const texts = new WeakMap<Text, string>()
/** A tree that is shorter than its document covers the document's beginning. */
const trees = new WeakMap<Text, Tree>()

/** The whole text of a document, made once for each version. */
export function getDocText(doc: Text): string {
  let text = texts.get(doc)
  if (text === undefined) texts.set(doc, (text = doc.toString()))
  return text
}

/** Writing the changes into the text that is known is far quicker than joining a long note's lines. */
function carryText(before: Text, changes: ChangeSet, after: Text) {
  const known = texts.get(before)
  if (known === undefined || texts.has(after)) return
  let text = ''
  let at = 0
  changes.iterChanges((fromA, toA, _fromB, _toB, inserted) => {
    text += known.slice(at, fromA) + inserted.toString()
    at = toA
  })
  texts.set(after, text + known.slice(at))
}

function parseTo(doc: Text, to: number, fragments: readonly TreeFragment[], until = Infinity): Tree {
  const text = getDocText(doc)
  const parse = markdownDialectParser.startParse(text, fragments)
  if (to < text.length) parse.stopAt(to)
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

/** The parse of the document as far as it has come, but at least up to a position. */
export function parsedDocument(doc: Text, to = 0): Tree {
  const known = trees.get(doc)
  const wanted = Math.min(doc.length, Math.max(to, parsedAtOnce))
  if (known && (known.length >= to || known.length === doc.length)) return known
  return parseTo(doc, wanted, known ? fragmentsOf(known, doc) : [])
}

/** The whole document, parsed once for each version. Whatever runs while a note opens takes `parsedDocument`. */
export const parseMarkdownDocument = (doc: Text): Tree => parsedDocument(doc, doc.length)

export function changedRanges(changes: ChangeDesc): ChangedRange[] {
  const ranges: ChangedRange[] = []
  changes.iterChangedRanges((fromA, toA, fromB, toB) => ranges.push({ fromA, toA, fromB, toB }))
  return ranges
}

/** More of a long note has been parsed: analyses that cover the whole document have to look again. */
export const documentParsed = StateEffect.define<null>()

/** Keeps the parse current: only what an edit touches is parsed anew. */
export const syntaxTreeField = StateField.define<Tree>({
  create: (state) => parsedDocument(state.doc),
  update(tree, transaction) {
    const { startState, newDoc, changes } = transaction
    if (!transaction.docChanged) return trees.get(newDoc) ?? tree
    carryText(startState.doc, changes, newDoc)
    const known = trees.get(newDoc)
    if (known) return known
    const before = trees.get(startState.doc) ?? tree
    const fragments = TreeFragment.applyChanges(fragmentsOf(before, startState.doc), changedRanges(changes))
    const isWhole = before.length === startState.doc.length
    return parseTo(newDoc, isWhole ? newDoc.length : Math.max(changes.mapPos(before.length), parsedAtOnce), fragments)
  },
})

/** Parses the rest of a long note in small pieces. */
class ParseAhead {
  readonly #view: EditorView
  #job: number | undefined

  constructor(view: EditorView) {
    this.#view = view
    this.#plan()
  }

  update(update: ViewUpdate) {
    if (update.docChanged) this.#plan()
  }

  #plan() {
    const { doc } = this.#view.state
    if (this.#job !== undefined || parsedDocument(doc).length === doc.length) return
    this.#job = requestIdleCallback((idle) => this.#work(idle), { timeout: 200 })
  }

  #work(idle: IdleDeadline) {
    this.#job = undefined
    const { doc } = this.#view.state
    const known = parsedDocument(doc)
    const time = Math.max(sliceTime, Math.min(idle.timeRemaining(), 2 * sliceTime))
    const tree = parseTo(doc, doc.length, fragmentsOf(known, doc), performance.now() + time)
    if (tree.length < doc.length) this.#plan()
    else this.#view.dispatch({ effects: documentParsed.of(null) })
  }

  destroy() {
    if (this.#job !== undefined) cancelIdleCallback(this.#job)
  }
}

export const parseAhead = ViewPlugin.fromClass(ParseAhead)
