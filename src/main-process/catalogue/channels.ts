import { extname, resolve } from 'node:path'
import { z } from 'zod'
import { takeFreeName, unlessTaken } from '#shared/paths/index.ts'
import { type ChannelRegistry, handleChecked } from '../channels/index.ts'
import { serviceAddresses } from '../service-addresses.ts'
import { createLocalFileSystem, wrapWithPathLocks } from '../vault/files/index.ts'
import { isPathInside } from '../vault/is-path-inside.ts'
import { mapCatalogueResults } from './catalogue-results.ts'
import { createHostRules, guardedFetch } from './guarded-fetch.ts'
import { readCover } from './read-cover.ts'
import { catalogueSearchUrl } from './search-url.ts'

const COVER_EXTENSIONS = ['.jpg', '.jpeg', '.png', '.webp']

const lookupSchema = z.object({
  provider: z.enum(['wikipedia-film', 'itunes-podcast', 'openlibrary']),
  query: z.string().trim().min(1).max(200),
})
const coverSchema = z.object({ url: z.url().max(2048), targetPath: z.string().min(1).max(2048) })

const refused = (error: string) => ({ success: false, error }) as const
const UNAVAILABLE = refused('Cover unavailable')
const INVALID = refused('invalid input')

interface Given {
  channels: ChannelRegistry
  getVaultPath(): string | null
}

/** Looks films, books and podcasts up in public catalogues, and fetches their covers. */
export function registerCollectionsIpc({ channels, getVaultPath }: Given): void {
  const { catalogues } = serviceAddresses()
  const { isLookupHostAllowed, isCoverHostAllowed } = createHostRules(catalogues)
  const files = wrapWithPathLocks(createLocalFileSystem())

  const lookupCheck = { schema: lookupSchema, refusal: { results: [], error: 'invalid input' } }
  handleChecked(channels, 'collections-lookup', lookupCheck, async (_page, { provider, query }) => {
    try {
      const url = catalogueSearchUrl(catalogues, provider, query)
      const answer = await guardedFetch(url, isLookupHostAllowed)
      if (answer.ok) return { results: mapCatalogueResults(provider, await answer.json(), catalogues.bookCovers) }
      await answer.body?.cancel()
      return { results: [], error: `Search failed (${answer.status})` }
    } catch (error) {
      console.warn('[Collections] Lookup failed:', error)
      return { results: [], error: 'Search is unavailable right now' }
    }
  })

  handleChecked(channels, 'collections-download-cover', { schema: coverSchema }, async (_page, { url, targetPath }) => {
    const path = resolve(targetPath)
    const vault = getVaultPath()
    const extension = extname(path)
    const isCover = COVER_EXTENSIONS.includes(extension.toLowerCase())
    if (!vault || !isCover || !isPathInside(path, vault) || !isCoverHostAllowed(new URL(url))) return INVALID
    try {
      const cover = await readCover(await guardedFetch(url, isCoverHostAllowed))
      if (!cover) return UNAVAILABLE
      // Another entry may have the same title and year.
      const free = await takeFreeName(
        path,
        (count) => `${path.slice(0, -extension.length)}-${count}${extension}`,
        (name) => unlessTaken(name, files.writeFileBytesNoReplace(name, cover)),
      )
      return { success: true, path: free }
    } catch (error) {
      console.warn('[Collections] Cover download failed:', error)
      return UNAVAILABLE
    }
  })
}
