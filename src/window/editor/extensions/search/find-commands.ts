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
import { literalPattern } from '#shared/search/index.ts'

export const setReplaceRowVisible = StateEffect.define<boolean>()

export const replaceRowField = StateField.define<boolean>({
  create: () => false,
  update(visible, { effects }) {
    for (const effect of effects) if (effect.is(setReplaceRowVisible)) return effect.value
    return visible
  },
})

export type FindOptions = Partial<Pick<SearchQuery, 'search' | 'replace' | 'caseSensitive' | 'regexp' | 'wholeWord'>>

type MatchTest = NonNullable<SearchQuery['test']>

/** Texts from a Mac write "ü" as "u" and an accent: that is no "u", which could be replaced. */
const endsWithLetter: MatchTest = (_match, state, _from, to) => !/^[\u0300-\u036f]/.test(state.sliceDoc(to, to + 1))

const lengthInParts = (text: string) => text.normalize('NFKD').toLowerCase().length

/** The editor also finds the "u" within an "ü", but replaces only whole letters. */
function wholeLetters(search: string): MatchTest {
  const length = lengthInParts(search)
  return (match, ...place) => lengthInParts(match) === length && endsWithLetter(match, ...place)
}

/** What the user has typed, by the query that searches for it. */
const typedOptions = new WeakMap<SearchQuery, FindOptions>()

export const typedQuery = (state: EditorState): FindOptions => {
  const query = getSearchQuery(state)
  return typedOptions.get(query) ?? query
}

/**
 * A backslash has a meaning only in regular expressions, so "C:\new" is found as it is typed. A search finds words however
 * they are spelled, with or without accents. `isExact` is for replacing, which changes nothing but the very letters.
 */
export function findQuery(options: FindOptions, isExact: boolean): SearchQuery {
  const { search = '', replace = '', wholeWord, regexp, caseSensitive } = options
  const query =
    isExact || regexp || caseSensitive
      ? new SearchQuery({ ...options, search, literal: !regexp, test: regexp ? endsWithLetter : wholeLetters(search) })
      : new SearchQuery({
          search: literalPattern(search),
          replace: replace.replaceAll('$', '$$$$'),
          wholeWord,
          regexp: true,
        })
  typedOptions.set(query, { search, replace, wholeWord, regexp, caseSensitive })
  return query
}

/** Marks the selections that follow what is typed into the panel. */
export const typedSearch = 'select.search.typed'

/** The lines around a match matter as much as the match. */
export const searchMatchCentering = (range: SelectionRange) => EditorView.scrollIntoView(range, { y: 'center' })

/** Whether a match of the last search is selected. */
export function isMatchSelected(state: EditorState): boolean {
  const { from, to, empty } = state.selection.main
  const query = getSearchQuery(state)
  if (empty || !query.valid) return false
  const match = query.getCursor(state, from, to).next()
  return !match.done && match.value.from === from && match.value.to === to
}

/** The reader's position before they typed into the find panel. */
export interface SearchStart {
  selection: SelectionRange
  scroll: StateEffect<unknown>
}

/** Selects the first match from there on, so that a word stays found while it is typed; without one, goes back there. */
export function findFromStart(view: EditorView, { selection, scroll }: SearchStart): void {
  const { state } = view
  const query = getSearchQuery(state)
  const first = (from: number) => query.getCursor(state, from).next()
  let match = query.valid ? first(selection.from) : undefined
  if (match?.done) match = first(0)
  if (!match || match.done) {
    if (!state.selection.main.eq(selection)) view.dispatch({ selection, effects: scroll, userEvent: typedSearch })
    return
  }
  const found = EditorSelection.range(match.value.from, match.value.to)
  view.dispatch({ selection: found, effects: searchMatchCentering(found), userEvent: typedSearch })
}

export function openFindWithSelection(view: EditorView): boolean {
  const { from, to } = view.state.selection.main
  const text = view.state.sliceDoc(from, to)
  const last = typedQuery(view.state)
  const wanted = text && !text.includes('\n') ? { search: text, replace: last.replace } : last
  const isOpen = openSearchPanel(view)
  view.dispatch({ effects: setSearchQuery.of(findQuery(wanted, view.state.field(replaceRowField))) })
  return isOpen
}

function openReplace(view: EditorView): boolean {
  view.dispatch({ effects: setReplaceRowVisible.of(true) })
  return openFindWithSelection(view)
}

const scope = 'editor search-panel'

export const findKeymap = keymap.of([
  { key: 'Mod-f', run: openFindWithSelection, scope },
  { key: 'Mod-d', run: selectNextOccurrence, preventDefault: true },
  { key: 'Mod-h', mac: 'Mod-Alt-f', run: openReplace, scope },
  { key: 'Mod-g', run: findNext, shift: findPrevious, preventDefault: true, scope },
  { key: 'F3', run: findNext, shift: findPrevious, preventDefault: true, scope },
])
