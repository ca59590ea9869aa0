import type { CatalogueProvider } from '#shared/channels/index.ts'
import type { ServiceAddresses } from '../service-addresses.ts'

const LOOKUP_RESULT_LIMIT = '10'

/** Returns the address of a catalogue's search for the user's words. */
export function catalogueSearchUrl(
  { films, podcasts, books }: Pick<ServiceAddresses['catalogues'], 'films' | 'podcasts' | 'books'>,
  provider: CatalogueProvider,
  given: string,
): string {
  const query = given.trim()
  const [path, parameters] = {
    'wikipedia-film': [
      `${films}/w/api.php`,
      {
        action: 'query',
        format: 'json',
        formatversion: '2',
        origin: '*',
        generator: 'search',
        // Only articles about films contain this box.
        gsrsearch: `${query} hastemplate:"Infobox film"`,
        gsrnamespace: '0',
        gsrlimit: LOOKUP_RESULT_LIMIT,
        prop: 'pageimages|description|info|revisions',
        piprop: 'thumbnail',
        pithumbsize: '500',
        pilicense: 'any',
        inprop: 'url',
        rvprop: 'content',
        rvslots: 'main',
        rvsection: '0',
      },
    ],
    'itunes-podcast': [
      `${podcasts}/search`,
      { media: 'podcast', entity: 'podcast', limit: LOOKUP_RESULT_LIMIT, term: query },
    ],
    openlibrary: [
      `${books}/search.json`,
      {
        limit: LOOKUP_RESULT_LIMIT,
        fields: 'key,title,author_name,first_publish_year,cover_i,number_of_pages_median,subject',
        q: query,
      },
    ],
  }[provider] as [string, Record<string, string>]
  return `${path}?${new URLSearchParams(parameters)}`
}
