import { FileText, Search as SearchIcon, SearchX, Sparkles, X } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { displayName } from '#core/note-files/note-titles.ts'
import { openEditorRegistry, type NoteRecord } from '#core/note-files/index.ts'
import { notesController, readCurrentText, writeIn } from '#core/notes/index.ts'
import { isMacPlatform } from '#core/platform/index.ts'
import {
  DEFAULT_SEARCH_FILTER,
  describeSearchFilter,
  isSearchFilterActive,
  searchController,
  useDebouncedAsync,
  type SearchFilter,
} from '#core/search/index.ts'
import { holdKeysFor } from '#core/registry/typed-ahead.ts'
import { createNameMatcher, FEW_GUESSES, type FoundNames } from '#core/search/name-matcher.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { useAppTheme, useSetting } from '#core/settings/index.ts'
import {
  Button,
  Icon,
  IconButton,
  Modal,
  Spinner,
  useIsMobile,
  usePaletteListNavigation,
  type IconShape,
} from '#core/ui/index.ts'
import { PaletteField, PaletteHints, PaletteRow } from '#core/ui/parts/palette-parts.tsx'
import { appStore, editorPanelsStore, findNote, focusedPath, type SplitViewState } from '#core/workspace/index.ts'
import { isMarkdownNotePath, pathBaseName, pathDirName } from '#shared/paths/index.ts'
import { formatShortcut, matchesShortcut } from '#shared/settings/index.ts'
import { idleLast, mergeResults, MOST_RANKED } from './merge-results.ts'
import { SearchFilterBar } from './search-filter-bar.tsx'
import styles from './search-modal.module.css'
import { lineOfSnippet } from './snippet-line.ts'
import { plainSnippet, SnippetHighlight } from './snippets.tsx'
import { wordingOf } from './search-wording.ts'
import { usePassingNotes, type PassingNotes } from './use-search.ts'

const MOST_BY_NAME = 20
const MOST_AT_START = 10

const SPLITS: readonly [keys: string, name: string, orientation: SplitViewState['orientation']][] = [
  ['mod+shift+v', 'Split V', 'horizontal'],
  ['mod+shift+h', 'Split H', 'vertical'],
]

/**
 * Notes with a name or path like the query, whether they are those of this query (the ones before stay until the new
 * ones are there), and whether there were any notes to look among.
 */
function useFuzzyNotes(query: string, { notes, passes }: PassingNotes): [FoundNames, boolean, boolean] {
  const [findNames] = useState(createNameMatcher)
  const [found, setFound] = useState<FoundNames & { query: string; hasNotes: boolean }>()
  const isTyped = query.trim() !== ''
  const atStart = useMemo(() => {
    const first: NoteRecord[] = []
    for (const note of notes) {
      if (first.length === MOST_AT_START) break
      if (!note.isDirectory && passes(note)) first.push(note)
    }
    return { found: idleLast(first), guesses: [] }
  }, [notes, passes])
  useEffect(() => {
    if (!isTyped) return
    let isCurrent = true
    const isWanted = () => isCurrent
    const root = appStore.getState().vaultPath ?? ''
    void findNames({ notes, root, words: query, limit: MOST_BY_NAME, passes, isWanted }).then((best) => {
      if (isCurrent) setFound({ ...best, guesses: idleLast(best.guesses), query, hasNotes: notes.length > 0 })
    })
    return () => void (isCurrent = false)
  }, [findNames, isTyped, query, notes, passes])
  return isTyped && found ? [found, found.query === query, found.hasNotes] : [atStart, !isTyped, notes.length > 0]
}

/** Changes whenever the index has read all notes that were waiting, so that what was just written is found. */
function useIndexVersion(): number {
  const [version, setVersion] = useState(0)
  useEffect(() => findAppBridge()?.onIndexingComplete?.(() => setVersion((before) => before + 1)), [])
  return version
}

function folderName(path: string): string {
  const folder = pathDirName(path)
  return folder ? pathBaseName(folder) : 'Root'
}

interface Result {
  path: string
  icon: IconShape
  title: string
  subtitle: ReactNode
  /** Found in the index, which may still know notes that are gone. */
  isFromIndex: boolean
  /** Text of the note around the words that were found. */
  found?: string
}

/** A note that is only shown as a page has no editor that would answer. */
const LONGEST_SCROLL = 1000

function untilScrolled(): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      stop()
      resolve()
    }
    const stop = editorPanelsStore.subscribe(({ pendingScrollLine }) => pendingScrollLine === null && end())
    const timer = setTimeout(end, LONGEST_SCROLL)
  })
}

/** The note is open already, and may be left again before its text was read. */
async function showFound(path: string, found: string): Promise<void> {
  const line = lineOfSnippet((await readCurrentText(path)) ?? '', found)
  if (line === null || focusedPath() !== path) return
  editorPanelsStore.getState().setPendingScrollLine(line)
  await untilScrolled()
}

interface SearchProps {
  onClose(): void
}

/** Finds a note by its name, its words or its meaning, and opens it. */
export default function Search({ onClose }: SearchProps) {
  const wording = wordingOf(useAppTheme())
  const isNarrow = useIsMobile()
  const [query, setQuery] = useState('')
  const [filter, setFilter] = useState<SearchFilter>(DEFAULT_SEARCH_FILTER)
  const [isSemanticOn] = useSetting('ai.semanticSearch')
  const [ownKeys] = useSetting('shortcuts.search')
  const field = useRef<HTMLInputElement>(null)
  const passing = usePassingNotes(filter)
  const { notes, pathPasses } = passing
  const [byName, hasNames, hasNotes] = useFuzzyNotes(query, passing)
  const isFiltered = isSearchFilterActive(filter)
  const indexVersion = useIndexVersion()

  useEffect(() => {
    searchController.prepareSearch()
    // So that the index soon has what was typed a moment ago. A note that can't be saved says so itself.
    openEditorRegistry.flush().catch(() => {})
  }, [])

  const isTooShort = !query.trim() || query.length < 2
  const { data: content, loading } = useDebouncedAsync(
    async () => {
      const hits = await searchController.searchContent(query, isFiltered ? 40 : 10)
      searchController.searchPerformed(hits.length)
      return { query, hits }
    },
    [query, isFiltered, indexVersion],
    {
      delay: 150,
      skip: isTooShort,
      onError: (error) => console.error('[Search] Content search error:', error),
    },
  )
  const { data: ranked, loading: isRanking } = useDebouncedAsync(
    async () => {
      // Those that are found by name, too, stand above already.
      const limit = MOST_RANKED + byName.found.length + Math.min(byName.guesses.length, FEW_GUESSES)
      return { query, hits: await searchController.semanticSearch(query, isFiltered ? 40 : limit) }
    },
    [query, isFiltered, indexVersion],
    {
      delay: 300,
      skip: isTooShort || !isSemanticOn || query.length < 3,
      onError: (error) => console.error('[Search] Semantic search error:', error),
    },
  )

  /** Right after a start the index answers before the notes are listed, and the one with this name is still to come. */
  const isListed = hasNotes || !content?.hits.length
  const isNamed = hasNames && isListed
  /** Not only while they are looked up again. */
  const isSearched = !loading || content?.query === query
  // Until the words were looked for, few are shown: a list that grows moves less than one that shrinks.
  const isGuessing = isTooShort || (isSearched && !content?.hits.length)
  const groups = useMemo(() => {
    const fuzzy = [...byName.found, ...byName.guesses.slice(0, isGuessing ? undefined : FEW_GUESSES)]
    // The words are looked up first: the ranking of an earlier query must not hide what they found.
    const isRanked = ranked?.query === content?.query
    const { byWords, byMeaning } = mergeResults(
      { fuzzy, content: content?.hits ?? [], ranked: (isRanked && ranked?.hits) || [] },
      { find: (path) => findNote(notes, path), passes: pathPasses },
    )
    const named = fuzzy.map(({ path }): Result => ({
      path,
      icon: FileText,
      title: displayName(path),
      subtitle: folderName(path),
      isFromIndex: false,
    }))
    const withWords = byWords.map(({ path, title, snippet }): Result => ({
      path,
      icon: SearchIcon,
      title,
      subtitle: <SnippetHighlight text={snippet} />,
      isFromIndex: true,
      found: snippet,
    }))
    const related = byMeaning.map(({ path, title, snippet }): Result => ({
      path,
      icon: Sparkles,
      title,
      subtitle: plainSnippet(snippet),
      isFromIndex: true,
    }))
    return [
      { name: 'Notes', results: named, start: 0 },
      { name: 'Content Matches', results: withWords, start: named.length },
      { name: 'Related by Meaning', results: related, start: named.length + withWords.length },
    ].filter(({ results }) => results.length > 0)
  }, [byName, isGuessing, content, ranked, notes, pathPasses])
  const items = groups.flatMap(({ results }) => results)

  /** Enter came before there was anything to open, and counts once the search is done. */
  const [awaited, setAwaited] = useState<{ orientation?: SplitViewState['orientation']; endHold(): void }>()
  useEffect(() => awaited?.endHold, [awaited])
  const isDone = isNamed && !loading && !isRanking

  function open({ path, found }: Result) {
    onClose()
    notesController.open(path, false, 'search')
    writeIn(path)
    if (!found || !isMarkdownNotePath(path)) return
    // What is typed at once is for the place that was found, and not for where the cursor was.
    holdKeysFor(
      showFound(path, found).catch((error) => console.error('[Search] The place that was found is unknown:', error)),
    )
  }
  const { selectedIndex, setSelectedIndex, handleKeyDown, resultsRef } = usePaletteListNavigation({
    items,
    onSelect: () => choose(),
    keyOf: ({ path }) => (isNamed && isSearched && !awaited ? path : undefined),
  })
  const selected = items[selectedIndex]
  /** Results of the query before stay in the list until those of this one are there. */
  const isCurrent = selected !== undefined && (selected.isFromIndex ? isSearched && isListed : isNamed)
  function openBeside({ path }: Result, orientation: SplitViewState['orientation']) {
    const { splitView, toggleSplitView } = appStore.getState()
    if (!splitView.enabled || splitView.orientation !== orientation) toggleSplitView(orientation)
    notesController.openInPane(path, 'secondary', 'search')
    searchController.openSplit(orientation)
    onClose()
    writeIn(path)
  }
  function choose(orientation?: SplitViewState['orientation']) {
    // What is typed meanwhile is for the note.
    if (!isCurrent) holdKeysFor(new Promise<void>((endHold) => setAwaited({ orientation, endHold })))
    else if (orientation) openBeside(selected, orientation)
    else open(selected)
  }
  const chooseAwaited = useEffectEvent(() => choose(awaited?.orientation))
  // What is only related in meaning may be far off, and is to be seen first.
  const isAwaitedThere =
    awaited !== undefined && isCurrent && (!selected.isFromIndex || (isDone && selected.found !== undefined))
  useEffect(() => {
    if (isAwaitedThere) chooseAwaited()
  }, [isAwaitedThere])
  if (awaited && isDone && !isAwaitedThere) setAwaited(undefined)

  function changeFilter(next: SearchFilter) {
    setFilter(next)
    setSelectedIndex(0)
    searchController.filterChanged('modal', next)
  }
  function onKeyDown(event: KeyboardEvent) {
    const isPressed = (keys: string) => matchesShortcut(event, keys, isMacPlatform())
    const split = SPLITS.find(([keys]) => isPressed(keys))
    if (split) {
      event.preventDefault()
      choose(split[2])
    } else if (ownKeys && isPressed(ownKeys)) {
      // The keys that opened it reach no further than this field.
      event.preventDefault()
      onClose()
    } else {
      // The list leaves Enter alone while it is empty.
      if (event.key === 'Enter' && !selected && !event.nativeEvent.isComposing) choose()
      handleKeyDown(event)
    }
  }

  const [nothing, more] = wording.nothing(query)
  return (
    <Modal onClose={onClose} label="Search Notes" className={`palette ${styles.search} ${wording.family}`}>
      <PaletteField
        id="search"
        label="Search Notes"
        field={field}
        placeholder={wording.placeholder}
        value={query}
        selected={items.length ? selectedIndex : -1}
        onChange={(text) => {
          setQuery(text)
          setSelectedIndex(0)
          setAwaited(undefined)
        }}
        onKeyDown={onKeyDown}
      >
        {loading && <Spinner />}
        <IconButton icon={X} label="Close search" onClick={onClose} />
      </PaletteField>
      <SearchFilterBar
        className={styles.filters}
        filters={filter}
        onChange={changeFilter}
        onDone={() => field.current?.focus()}
      />
      <div className="found" id="search-results" role="listbox" aria-label="Results" ref={resultsRef}>
        {groups.map(({ name, results, start }) => (
          <div key={name} role="group" aria-label={name}>
            <div className="caption" aria-hidden>
              {wording.heading(name)}
            </div>
            {results.map((result, at) => (
              <PaletteRow
                key={result.path}
                id="search"
                index={start + at}
                isSelected={start + at === selectedIndex}
                isPlain={wording.isPlain}
                icon={result.icon}
                title={wording.title(result.title)}
                subtitle={result.subtitle}
                onClick={() => (!result.isFromIndex || findNote(notes, result.path)) && open(result)}
              />
            ))}
          </div>
        ))}
      </div>
      {!query && <p className={styles.start}>{wording.start}</p>}
      {query && !items.length && isSearched && (
        <div className="empty" role="status">
          {!wording.isPlain && <Icon of={SearchX} />}
          <b>{nothing}</b>
          {more}
          {!wording.isPlain && isFiltered && (
            <Button onClick={() => changeFilter({ ...DEFAULT_SEARCH_FILTER })}>
              Filtered to {describeSearchFilter(filter)}. Clear filters
            </Button>
          )}
        </div>
      )}
      <PaletteHints {...wording} choose={wording.open} count={wording.count(items.length)}>
        {!wording.isPlain &&
          !isNarrow &&
          SPLITS.map(([keys, name]) => (
            <span key={name}>
              <kbd>{formatShortcut(keys, isMacPlatform())}</kbd>
              {name}
            </span>
          ))}
      </PaletteHints>
    </Modal>
  )
}
