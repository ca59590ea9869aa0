import { create } from 'zustand'
import type { FindInFilesRequest, FindInFilesResult } from '#shared/channels/search.ts'
import { emptyFindResult } from './empty-find-result.ts'
import type { AbortToken, SearchPort } from './search-port.ts'

export interface FindInFilesState {
  query: string
  caseSensitive: boolean
  useRegex: boolean
  isSearching: boolean
  result: FindInFilesResult | null
  /** Files whose matches are folded. */
  collapsedFiles: ReadonlySet<string>
}

export interface FindInFilesStore extends FindInFilesState {
  setQuery(query: string): void
  setCaseSensitive(caseSensitive: boolean): void
  toggleCaseSensitive(): void
  setUseRegex(useRegex: boolean): void
  toggleUseRegex(): void
  setSearching(isSearching: boolean): void
  setResult(result: FindInFilesResult | null): void
  resetCollapsedFiles(): void
  toggleFileCollapse(path: string): void
  reset(): void
}

const createState = (): FindInFilesState => ({
  query: '',
  caseSensitive: false,
  useRegex: false,
  isSearching: false,
  result: null,
  collapsedFiles: new Set(),
})

/** The set with the entry added, or removed if it was there. */
export function toggled<Entry>(set: ReadonlySet<Entry>, entry: Entry): ReadonlySet<Entry> {
  const next = new Set(set)
  if (!next.delete(entry)) next.add(entry)
  return next
}

export const findInFilesStore = create<FindInFilesStore>((set) => ({
  ...createState(),
  setQuery: (query) => set({ query }),
  setCaseSensitive: (caseSensitive) => set({ caseSensitive }),
  toggleCaseSensitive: () => set(({ caseSensitive }) => ({ caseSensitive: !caseSensitive })),
  setUseRegex: (useRegex) => set({ useRegex }),
  toggleUseRegex: () => set(({ useRegex }) => ({ useRegex: !useRegex })),
  setSearching: (isSearching) => set({ isSearching }),
  setResult: (result) => set({ result }),
  resetCollapsedFiles: () => set({ collapsedFiles: new Set() }),
  toggleFileCollapse: (path) => set(({ collapsedFiles }) => ({ collapsedFiles: toggled(collapsedFiles, path) })),
  reset: () => set(createState()),
}))

type Store = Pick<typeof findInFilesStore, 'getState'>

export interface PanelSearch {
  result: FindInFilesResult | null
  /** False when no file was read, or when another search has taken over. */
  didSearch: boolean
}

const NOTHING: PanelSearch = { result: null, didSearch: false }

export const FindInFilesPanelService = {
  clear(store: Store): void {
    const state = store.getState()
    state.setResult(null)
    state.setSearching(false)
    state.resetCollapsedFiles()
  },

  begin: (store: Store): void => store.getState().setSearching(true),

  async search(
    findInFiles: SearchPort['findInFiles'],
    store: Store,
    request: FindInFilesRequest,
    token?: AbortToken,
  ): Promise<PanelSearch> {
    const query = request.query.trim()
    const state = store.getState()
    if (!query) {
      FindInFilesPanelService.clear(store)
      return NOTHING
    }
    state.setSearching(true)
    try {
      const didSearch = request.filePaths.length > 0
      const result = didSearch ? await findInFiles({ ...request, query }, token) : emptyFindResult()
      if (token?.aborted) return NOTHING
      state.setResult(result)
      state.resetCollapsedFiles()
      return { result, didSearch }
    } catch (error) {
      if (!token?.aborted) console.error('[FindInFilesPanelService] panel search failed:', error)
      return NOTHING
    } finally {
      // The search that took over says when it has ended.
      if (!token?.aborted) state.setSearching(false)
    }
  },

  toggleFile: (store: Store, path: string): void => store.getState().toggleFileCollapse(path),
}
