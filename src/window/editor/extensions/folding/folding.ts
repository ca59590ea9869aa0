import { codeFolding, foldable, foldedRanges, foldEffect, foldService, unfoldEffect } from '@codemirror/language'
import { EditorState, Facet, Prec, Transaction, type Extension, type StateEffect, type Text } from '@codemirror/state'
import { gutter, GutterMarker } from '@codemirror/view'
import { documentParsed, parseAhead, syntaxTreeField, type TextRange } from '#editor/dialect/index.ts'
import { besideFolds } from './beside-folds.ts'
import { foldedAt } from './folded-lines.ts'
import { foldKindAt, foldRangeAt } from './fold-ranges.ts'
import './folding.css'

export interface FoldOptions {
  foldHeading?: boolean
  foldIndent?: boolean
}

const foldOptionsFacet = Facet.define<FoldOptions, FoldOptions>({ combine: ([first]) => first ?? {} })

function isKindEnabled(doc: Text, position: number, options: FoldOptions): boolean {
  const kind = foldKindAt(doc, position)
  if (!kind) return true
  return (kind === 'heading' ? options.foldHeading : options.foldIndent) !== false
}

export const isFoldKindEnabled = (state: EditorState, position: number, options = state.facet(foldOptionsFacet)) =>
  isKindEnabled(state.doc, position, options)

export class FoldGutterMarker extends GutterMarker {
  readonly open: boolean
  constructor(open: boolean, isHeading = false) {
    super()
    this.open = open
    this.elementClass = isHeading ? 'cm-fold-heading' : ''
  }
  override eq(other: FoldGutterMarker) {
    return other.open === this.open && other.elementClass === this.elementClass
  }
  override toDOM() {
    const marker = document.createElement('span')
    marker.role = 'button'
    marker.className = `cm-heading-fold-marker cm-heading-fold-${this.open ? 'open' : 'closed'}`
    marker.textContent = this.open ? '▾' : '▸'
    marker.title = this.open ? 'Collapse section' : 'Expand section'
    return marker
  }
}

const isFoldEffect = (effect: StateEffect<unknown>) =>
  effect.is(foldEffect) || effect.is(unfoldEffect) || effect.is(documentParsed)

const foldGutter = gutter({
  class: 'cm-foldGutter',
  lineMarker(view, { from }) {
    const line = view.state.doc.lineAt(from)
    const kind = foldKindAt(view.state.doc, from)
    if (foldedAt(view.state, line)) return new FoldGutterMarker(false, kind === 'heading')
    if (!isFoldKindEnabled(view.state, from)) return null
    const isFoldable = kind !== null || foldable(view.state, line.from, line.to) !== null
    return isFoldable ? new FoldGutterMarker(true, kind === 'heading') : null
  },
  lineMarkerChange: ({ docChanged, transactions }) =>
    docChanged || transactions.some(({ reconfigured, effects }) => reconfigured || effects.some(isFoldEffect)),
  domEventHandlers: {
    // The cursor stays where it is, and so does the focus.
    mousedown: (view, line, event) =>
      event.target instanceof Element && event.target.closest('.cm-heading-fold-marker') !== null,
    click(view, { from }) {
      const line = view.state.doc.lineAt(from)
      const folded = foldedAt(view.state, line)
      const range = folded ?? (isFoldKindEnabled(view.state, from) ? foldable(view.state, line.from, line.to) : null)
      if (!range) return false
      const { head } = view.state.selection.main
      const isHidden = !folded && head > range.from && head <= range.to
      view.dispatch({
        effects: (folded ? unfoldEffect : foldEffect).of(range),
        selection: isHidden ? { anchor: range.from } : undefined,
      })
      view.focus()
      return true
    },
  },
})

/** When the user switches off a kind of folding, its folded ranges open. */
const openSwitchedOff = EditorState.transactionExtender.of((transaction) => {
  // Reading more properties would compute the new state, and typing must not do this twice.
  if (!transaction.effects.length || !transaction.reconfigured) return null
  const options = transaction.state.facet(foldOptionsFacet)
  const effects: StateEffect<TextRange>[] = []
  foldedRanges(transaction.startState).between(0, transaction.startState.doc.length, (from, to) => {
    if (!isKindEnabled(transaction.startState.doc, from, options)) effects.push(unfoldEffect.of({ from, to }))
  })
  return effects.length ? { effects } : null
})

/** Refuses folds of a kind that is switched off, since the commands that fold everything don't check this. */
const refuseSwitchedOff = EditorState.transactionFilter.of((transaction) => {
  const { startState, newDoc, changes, selection, scrollIntoView } = transaction
  const isAllowed = (effect: StateEffect<unknown>) =>
    !effect.is(foldEffect) || isKindEnabled(newDoc, effect.value.from, startState.facet(foldOptionsFacet))
  const effects = transaction.effects.filter(isAllowed)
  if (effects.length === transaction.effects.length) return transaction
  return { changes, selection, effects, scrollIntoView, userEvent: transaction.annotation(Transaction.userEvent) }
})

/** Folds sections and list items, with buttons in a gutter beside the text. */
export const foldingExtension = (options: FoldOptions): Extension => [
  syntaxTreeField,
  parseAhead,
  foldOptionsFacet.of(options),
  openSwitchedOff,
  Prec.highest(
    foldService.of(({ doc }, lineStart) =>
      foldKindAt(doc, lineStart) && isKindEnabled(doc, lineStart, options) ? foldRangeAt(doc, lineStart) : null,
    ),
  ),
  codeFolding({ placeholderText: '…' }),
  foldGutter,
  refuseSwitchedOff,
  besideFolds,
]
