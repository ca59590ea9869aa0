import { TreeFragment, type ChangedRange, type Tree } from '@lezer/common'
import { StateField, type ChangeDesc, type Text } from '@codemirror/state'
import { markdownDialectParser } from './parser.ts'

const texts = new WeakMap<Text, string>()
const trees = new WeakMap<Text, Tree>()

/** The whole text of a document, made once for each version. */
export function getDocText(doc: Text): string {
  let text = texts.get(doc)
  if (text === undefined) texts.set(doc, (text = doc.toString()))
  return text
}

/** The whole document, parsed once for each version. */
export function parseMarkdownDocument(doc: Text): Tree {
  let tree = trees.get(doc)
  if (!tree) trees.set(doc, (tree = markdownDialectParser.parse(getDocText(doc))))
  return tree
}

export function changedRanges(changes: ChangeDesc): ChangedRange[] {
  const ranges: ChangedRange[] = []
  changes.iterChangedRanges((fromA, toA, fromB, toB) => ranges.push({ fromA, toA, fromB, toB }))
  return ranges
}

/** Keeps the parse current: only what an edit touches is parsed anew. */
export const syntaxTreeField = StateField.define<Tree>({
  create: (state) => parseMarkdownDocument(state.doc),
  update(tree, transaction) {
    if (!transaction.docChanged) return tree
    const doc = transaction.newDoc
    const known = trees.get(doc)
    if (known) return known
    const fragments = TreeFragment.applyChanges(TreeFragment.addTree(tree), changedRanges(transaction.changes))
    const next = markdownDialectParser.parse(getDocText(doc), fragments)
    trees.set(doc, next)
    return next
  },
})
