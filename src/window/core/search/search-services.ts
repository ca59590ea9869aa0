import type { RuntimeDatabase } from '../runtime/database.ts'
import type { NoteFilter } from '#shared/search/index.ts'
import { SearchModel, type ContentSearchHit } from './search-model.ts'
import type { HybridSearchResult, SearchPort } from './search-port.ts'

/** A search that failed finds nothing. */
async function orNothing<Hit>(search: () => Promise<Hit[]>, complaint: string): Promise<Hit[]> {
  try {
    return await search()
  } catch (error) {
    console.error(complaint, error)
    return []
  }
}

const CONTENT_FAILED = '[SearchContentService] content search failed:'

export const SearchContentService = {
  async call(
    db: RuntimeDatabase,
    query: string,
    limit = 50,
    folder?: string | null,
    paths?: readonly string[] | null,
    filter?: NoteFilter,
    findSpellings?: SearchPort['otherSpellings'],
  ): Promise<ContentSearchHit[]> {
    const words = query.trim()
    if (!words) return []
    return orNothing(
      async () => SearchModel.searchContent(db, words, limit, folder, paths, filter, await findSpellings?.(words)),
      CONTENT_FAILED,
    )
  },

  forPaths: (db: RuntimeDatabase, paths: readonly string[], limit = 10): Promise<ContentSearchHit[]> =>
    orNothing(() => SearchModel.contentForPaths(db, paths, limit), CONTENT_FAILED),
}

export const SemanticSearchService = {
  async call(
    search: SearchPort['semanticSearch'],
    query: string,
    limit = 5,
    filter?: NoteFilter,
  ): Promise<HybridSearchResult[]> {
    const words = query.trim()
    if (!search || !words) return []
    return orNothing(() => search(words, limit, filter), '[SemanticSearchService] semantic search failed:')
  },
}
