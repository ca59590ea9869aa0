import {
  findNext,
  findPrevious,
  getSearchQuery,
  openSearchPanel,
  SearchQuery,
  selectNextOccurrence,
  setSearchQuery,
} from '@codemirror/search'
import { EditorSelection, StateEffect, StateField, type EditorState, type SelectionRange } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'

export const setReplaceRowVisible = StateEffect.define<boolean>()

export const replaceRowField = StateField.define<boolean>({
  create: () => false,
  update(visible, { effects }) {
    for (const effect of effects) if (effect.is(setReplaceRowVisible)) return effect.value
    return visible
  },
})

export type FindOptions = Partial<Pick<SearchQuery, 'search' | 'replace' | 'caseSensitive' | 'regexp' | 'wholeWord'>>

/** Texts from a Mac write "ü" as "u" and an accent: that is no "u", which could be replaced. */
const endsWithLetter = (_match: string, state: EditorState, _from: number, to: number) =>
  !/^[\u0300-\u036f]/.test(state.sliceDoc(to, to + 1))

/** Only an expression gives a backslash a meaning: "C:\new" is found as it stands. */
export const findQuery = (options: FindOptions): SearchQuery =>
  new SearchQuery({ search: '', ...options, literal: !options.regexp, test: endsWithLetter })

/** The lines around a match matter as much as the match. */
export const searchMatchCentering = (range: SelectionRange) => EditorView.scrollIntoView(range, { y: 'center' })

/** The first match from where the selection begins, so that a word stays found while it is typed. */
export function findFromSelection(view: EditorView): boolean {
  const { state } = view
  const query = getSearchQuery(state)
  if (!query.valid) return false
  let match = query.getCursor(state, state.selection.main.from).next()
  if (match.done) match = query.getCursor(state).next()
  if (match.done) return false
  const selection = EditorSelection.single(match.value.from, match.value.to)
  view.dispatch({ selection, effects: searchMatchCentering(selection.main), userEvent: 'select.search' })
  return true
}

export function openFindWithSelection(view: EditorView): boolean {
  const { from, to } = view.state.selection.main
  const text = view.state.sliceDoc(from, to)
  const last = getSearchQuery(view.state)
  const query = text && !text.includes('\n') ? findQuery({ search: text, replace: last.replace }) : last
  const isOpen = openSearchPanel(view)
  view.dispatch({ effects: setSearchQuery.of(query) })
  return isOpen
}

function openReplace(view: EditorView): boolean {
  const isOpen = openFindWithSelection(view)
  view.dispatch({ effects: setReplaceRowVisible.of(true) })
  return isOpen
}

const scope = 'editor search-panel'

export const findKeymap = keymap.of([
  { key: 'Mod-f', run: openFindWithSelection, scope },
  { key: 'Mod-d', run: selectNextOccurrence, preventDefault: true },
  { key: 'Mod-h', mac: 'Mod-Alt-f', run: openReplace, scope },
  { key: 'Mod-g', run: findNext, shift: findPrevious, preventDefault: true, scope },
  { key: 'F3', run: findNext, shift: findPrevious, preventDefault: true, scope },
])
