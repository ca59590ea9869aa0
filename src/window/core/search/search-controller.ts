import type { FindInFilesRequest, FindInFilesResult } from '#shared/channels/search.ts'
import type { NoteFilter } from '#shared/search/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { trackEvent, type TrackEvent } from '../telemetry/track-event.ts'
import { FindInFilesPanelService, findInFilesStore } from './find-in-files-panel.ts'
import { isSearchFilterActive, type SearchFilter } from './search-filter.ts'
import { SearchModel } from './search-model.ts'
import { getSearchPort, type AbortToken, type SearchPort } from './search-port.ts'
import { SearchContentService, SemanticSearchService } from './search-services.ts'

export interface SearchControllerOptions extends Partial<SearchPort> {
  getFindInFilesStore?(): typeof findInFilesStore
  findInFilesPanelService?: typeof FindInFilesPanelService
  platform?: SearchPort
  getPlatform?(): SearchPort
  track?: TrackEvent
}

/** Runs the queries of the search screens and sends their telemetry. */
export function createSearchController(options: SearchControllerOptions = {}) {
  const {
    getFindInFilesStore = () => findInFilesStore,
    findInFilesPanelService: panel = FindInFilesPanelService,
    track = trackEvent,
  } = options
  // Looked up at each call, since the bridge may be created after this controller.
  const port = () => options.platform ?? (options.getPlatform ?? getSearchPort)()
  const db = (): RuntimeDatabase => options.db ?? port().db
  const otherSpellings = () => options.otherSpellings ?? port().otherSpellings
  const findInFiles = (request: FindInFilesRequest, token?: AbortToken): Promise<FindInFilesResult> =>
    (options.findInFiles ?? port().findInFiles)(request, token)
  const report = (event: string) => () => void track(event)

  return {
    searchContent: (query: string, limit = 50, folder?: string | null, filter?: NoteFilter) =>
      SearchContentService.call(db(), query, limit, folder, null, filter, otherSpellings()),
    searchTitles: (query: string, limit = 50) => SearchModel.searchTitles(db(), query, limit),
    prepareSearch: () => (options.prepareSearch ?? port().prepareSearch)?.(),
    semanticSearch: (query: string, limit = 5, filter?: NoteFilter) =>
      SemanticSearchService.call(options.semanticSearch ?? port().semanticSearch, query, limit, filter),
    getIndexQueueLength: async (): Promise<number> =>
      (await (options.getIndexQueueLength ?? port().getIndexQueueLength)?.()) ?? 0,
    canAccessFiles: (): boolean => (options.isAvailable ?? port().isAvailable)?.() ?? true,

    findInFiles,
    prepareFindInFiles: (filePaths: string[]) => (options.prepareFindInFiles ?? port().prepareFindInFiles)?.(filePaths),
    clearFindInFilesPanel: () => panel.clear(getFindInFilesStore()),
    beginFindInFilesPanelSearch: () => panel.begin(getFindInFilesStore()),
    async runFindInFilesPanelSearch(
      request: FindInFilesRequest,
      token?: AbortToken,
    ): Promise<FindInFilesResult | null> {
      const { result, didSearch } = await panel.search(findInFiles, getFindInFilesStore(), request, token)
      if (didSearch) track('find_in_files_used')
      return result
    },
    toggleFindInFilesPanelFile: (path: string) => panel.toggleFile(getFindInFilesStore(), path),

    searchPerformed: (resultCount: number) => void track('search_performed', { result_count: resultCount }),
    mobileSearchUsed: (mode: string) => void track('mobile_search_used', { mode }),
    openSplit: (orientation: 'horizontal' | 'vertical') => void track('search_open_split', { orientation }),
    filterChanged: (surface: 'sidebar' | 'modal', filter: SearchFilter) =>
      void track('search_filter_changed', { surface, ...filter, active: isSearchFilterActive(filter) }),
    unifiedContent: report('unified_search_content'),
    unifiedNavigate: report('unified_search_navigate'),
    unifiedTag: report('unified_search_tag'),
    unifiedTagFile: report('unified_search_tag_file'),
    unifiedFile: report('unified_search_file'),
  }
}

export const searchController = createSearchController({ getPlatform: getSearchPort })
