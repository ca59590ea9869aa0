export { emptyFindResult } from './empty-find-result.ts'
export { toggled } from './find-in-files-panel.ts'
export { matchInSight } from './match-in-sight.ts'
export { searchController } from './search-controller.ts'
export {
  activeSearchFilterCount,
  buildSearchFilterPredicate,
  noteFilterOf,
  DEFAULT_SEARCH_FILTER,
  describeSearchFilter,
  isSearchFilterActive,
  LIFECYCLE_LENS_OPTIONS,
  SEARCH_LENS_LABELS,
  SEARCH_TIME_LABELS,
  SEARCH_TIME_OPTIONS,
  type SearchFilter,
} from './search-filter.ts'
export type { ContentSearchHit } from './search-model.ts'
export {
  compareContentResults,
  compareFileResults,
  compareTagResults,
  SEARCH_SORT_OPTIONS,
  type SearchSort,
  type TagNote,
} from './search-order.ts'
export type { HybridSearchResult } from './search-port.ts'
export { useDebouncedAsync } from './use-debounced-async.ts'
