import { displayName } from '#core/note-files/note-titles.ts'
import {
  DEFAULT_SEARCH_FILTER,
  type ContentSearchHit,
  type HybridSearchResult,
  type SearchFilter,
} from '#core/search/index.ts'
import { FEW_GUESSES, type FoundNames } from '#core/search/name-matcher.ts'
import type { SplitViewState } from '#core/workspace/index.ts'
import { unspacedWords } from '#shared/search/index.ts'
import { mergeResults, type Lookup } from './merge-results.ts'

/** What the searches are asked. Each change makes a new object, and so does an index that has read more notes. */
export interface Question {
  query: string
  filter: SearchFilter
}

interface Answer<Hit> {
  question: Question
  hits: readonly Hit[]
  /** The last question that was dealt with; a search that fails leaves the hits of the one before. */
  done: Question
}

interface NamesAnswer extends FoundNames {
  question: Question
  lookup: Lookup
  /** Right after a start, no note is listed yet. */
  hasNotes: boolean
  /** A note gets a name with all these words, and its file doesn't have it yet. */
  isComing: boolean
}

export interface SearchResult {
  kind: 'name' | 'words' | 'meaning'
  path: string
  title: string
  /** Text of the note around what was found. */
  snippet: string
}

type Orientation = SplitViewState['orientation']

/** Enter, or the keys that open a note beside the one on show. */
interface Press {
  orientation?: Orientation
}

export interface SearchState {
  question: Question
  names: NamesAnswer
  words: Answer<ContentSearchHit>
  meaning: Answer<HybridSearchResult>
  results: readonly SearchResult[]
  /** The place that the user has selected. It may be one that still gets its result. */
  place: number
  /** The selected result: those that come later don't push it away. */
  path: string | undefined
  /** Came before its result, and waits for it. */
  press: Press | null
  /** What the window has to open. */
  chosen: (Press & { result: SearchResult }) | null
}

export type SearchEvent =
  | { type: 'typed'; query: string }
  | { type: 'filtered'; filter: SearchFilter }
  /** The index has read all notes that were waiting. */
  | { type: 'indexed' }
  | ({ type: 'names' } & NamesAnswer)
  /** Without hits, the search has failed. */
  | { type: 'words'; question: Question; hits?: readonly ContentSearchHit[] }
  | { type: 'meaning'; question: Question; hits?: readonly HybridSearchResult[] }
  | { type: 'moved'; by: number }
  | { type: 'pressed'; orientation?: Orientation }

export const isLongEnough = (kind: 'words' | 'meaning', { query }: Question): boolean =>
  query.trim() !== '' && query.length >= (kind === 'words' ? 2 : 3)

const isSame = (one: Question, other: Question) => one.query === other.query && one.filter === other.filter

const isListed = ({ names, words }: SearchState) => names.hasNotes || !words.hits.length
const isNamed = (state: SearchState) => isSame(state.names.question, state.question) && isListed(state)
/** Whether the words in the field were looked up, be it before the index had read the last notes. */
export const isSearched = ({ words, question }: SearchState): boolean => isSame(words.question, question)

const isDone = (state: SearchState) =>
  isNamed(state) &&
  !state.names.isComing &&
  state.words.done === state.question &&
  state.meaning.done === state.question

function resultsOf(state: SearchState): SearchResult[] {
  const { names, words, meaning } = state
  // A name that is only similar is none where a note has the words themselves, and waits until this is known.
  const areMisspelt = isLongEnough('words', words.question) && !words.hits.some(({ isTogether }) => isTogether)
  const mostGuesses = !areMisspelt ? 0 : isSearched(state) && !words.hits.length ? undefined : FEW_GUESSES
  const fuzzy = [...names.found, ...names.guesses.slice(0, mostGuesses)]
  // The words are looked up first: the ranking of an earlier query must not hide what they found.
  const ranked = isSame(meaning.question, words.question) ? meaning.hits : []
  const { byWords, byMeaning } = mergeResults({ fuzzy, content: words.hits, ranked }, names.lookup)
  const listed = (kind: SearchResult['kind'], found: typeof byWords) =>
    found.map(({ path, title, snippet }) => ({ kind, path, title, snippet }))
  return [
    ...fuzzy.map(({ path }) => ({ kind: 'name' as const, path, title: displayName(path), snippet: '' })),
    ...listed('words', byWords),
    ...listed('meaning', byMeaning),
  ]
}

/** Whether the note was found by all typed words, and not by some of them, a similar name or its meaning. */
function holdsAll({ names, words, question }: SearchState, { path }: SearchResult): boolean {
  if (names.found.some((note) => note.path === path)) return true
  const hit = words.hits.find((one) => one.path === path)
  const unspaced = unspacedWords(question.query).length
  // Where no spaces stand between words, the rank counts those that were found.
  return hit !== undefined && (hit.isTogether === true || (unspaced > 0 && -hit.rank >= unspaced))
}

/**
 * Enter opens the selected result of the words that stand in the field. One that has not come yet is waited for, and
 * opens only if it holds all of them: any other may be far off, and is to be seen first.
 */
function settle(state: SearchState, isJustPressed = false): SearchState {
  const results = resultsOf(state)
  const hasNames = isNamed(state)
  const hasWords = hasNames && isSearched(state)
  const known = results.findIndex(({ path }) => path === state.path)
  let place = known < 0 ? state.place : known
  if (hasWords) place = Math.max(0, Math.min(place, results.length - 1))
  const result = results[place]
  // It will stand above all that is there.
  const isFirstComing = place === 0 && state.names.isComing && !state.names.found.length
  const isThere = result !== undefined && !isFirstComing && (place < state.names.found.length ? hasNames : hasWords)
  const next = { ...state, results, place, path: isThere ? result.path : undefined }
  if (!state.press) return next
  if (isThere && (isJustPressed || holdsAll(next, result)))
    return { ...next, press: null, chosen: { ...state.press, result } }
  return isDone(next) ? { ...next, press: null } : next
}

/** Hits of the question before stay until the new ones come. */
function ask(state: SearchState, question: Question): SearchState {
  const answerOf = <Hit>(kind: 'words' | 'meaning', answer: Answer<Hit>) =>
    isLongEnough(kind, question) ? answer : { question, hits: [], done: question }
  return { ...state, question, words: answerOf('words', state.words), meaning: answerOf('meaning', state.meaning) }
}

const takeHits = <Hit>(answer: Answer<Hit>, done: Question, hits?: readonly Hit[]): Answer<Hit> =>
  hits ? { question: done, hits, done } : { ...answer, done }

const atTop = { place: 0, path: undefined, press: null }

/** The search window, without what it looks like. */
export function searchStep(state: SearchState, event: SearchEvent): SearchState {
  // The answer to an earlier question comes too late.
  if ('question' in event && event.question !== state.question) return state
  switch (event.type) {
    case 'typed':
      return settle({ ...ask(state, { ...state.question, query: event.query }), ...atTop })
    case 'filtered':
      return settle({ ...ask(state, { ...state.question, filter: event.filter }), ...atTop })
    case 'indexed':
      return settle(ask(state, { ...state.question }))
    case 'names':
      return settle({ ...state, names: event })
    case 'words':
      return settle({ ...state, words: takeHits(state.words, event.question, event.hits) })
    case 'meaning':
      return settle({ ...state, meaning: takeHits(state.meaning, event.question, event.hits) })
    case 'moved':
      return settle({ ...state, place: Math.max(0, state.place + event.by), path: undefined })
    case 'pressed':
      return settle({ ...state, press: { orientation: event.orientation } }, true)
  }
}

export function createSearchState(): SearchState {
  const question = { query: '', filter: DEFAULT_SEARCH_FILTER }
  const nothing = { question, hits: [], done: question }
  const lookup = { find: () => undefined, passes: () => true }
  return {
    question,
    names: { question, found: [], guesses: [], lookup, hasNotes: false, isComing: false },
    words: nothing,
    meaning: nothing,
    results: [],
    ...atTop,
    chosen: null,
  }
}
