import type { IpcResult } from '../result.ts'
import { request } from './define.ts'

export type CatalogueProvider = 'wikipedia-film' | 'itunes-podcast' | 'openlibrary'

/** A film, book or podcast that fits what the user has typed. */
export interface CatalogueResult {
  id: string
  name: string
  /** Values joined by " · ", or empty. */
  subtitle: string
  coverUrl?: string
  /** The values by the fields of the collection's entries. Unknown values are left out. */
  values: Record<string, string | number | string[]>
}

export const catalogueChannels = {
  collectionsLookup:
    request<
      (search: { provider: CatalogueProvider; query: string }) => { results: CatalogueResult[]; error?: string }
    >()('collections-lookup'),
  /** Returns the path of the new file, which has a number if the target is taken. */
  collectionsDownloadCover:
    request<(cover: { url: string; targetPath: string }) => IpcResult<{ path: string }>>()(
      'collections-download-cover',
    ),
}
