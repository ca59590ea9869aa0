import { z } from 'zod'
import type { CatalogueProvider, CatalogueResult } from '#shared/channels/index.ts'
import { filmRuntimeMinutes, infoboxField, infoboxList } from './infobox.ts'

/** Longer than any address. Searching much longer texts could take seconds. */
const MOST_CHARACTERS = 4000
const MOST_WIKITEXT = 100_000

const textUpTo = (length: number) =>
  z
    .string()
    .overwrite((value) => value.slice(0, length).trim())
    .min(1)
    .optional()
    .catch(undefined)
/** In an answer whatever is missing or malformed counts as absent. */
const text = textUpTo(MOST_CHARACTERS)
const number = z.number().optional().catch(undefined)
const list = <Item extends z.ZodType>(item: Item) => z.array(item).catch([])

const filmsSchema = z.object({
  query: z
    .object({
      pages: list(
        z.object({
          pageid: number,
          title: text,
          index: number,
          description: text,
          fullurl: text,
          thumbnail: z.object({ source: text }).optional().catch(undefined),
          revisions: list(z.object({ slots: z.object({ main: z.object({ content: textUpTo(MOST_WIKITEXT) }) }) })),
        }),
      ),
    })
    .catch({ pages: [] }),
})
const booksSchema = z.object({
  docs: list(
    z.object({
      key: text,
      title: text,
      author_name: list(text),
      first_publish_year: number,
      cover_i: number,
      number_of_pages_median: number,
    }),
  ),
})
const podcastsSchema = z.object({
  results: list(
    z.object({
      collectionId: number,
      trackId: number,
      collectionName: text,
      trackName: text,
      artistName: text,
      genres: list(text),
      collectionViewUrl: text,
      artworkUrl600: text,
      artworkUrl100: text,
    }),
  ),
})

const joined = (...values: (string | number | undefined)[]) => values.filter((value) => value !== undefined).join(' · ')

/** Without what is unknown. */
const known = (values: Record<string, string | number | string[] | undefined>) =>
  Object.fromEntries(
    Object.entries(values).filter(([, value]) => value !== undefined && !(Array.isArray(value) && value.length === 0)),
  ) as CatalogueResult['values']

const yearIn = (words = ''): number | undefined => {
  const year = /\b(?:1[89]|20)\d\d\b/.exec(words)
  return year ? Number(year[0]) : undefined
}

function mapFilmResults(answer: unknown): CatalogueResult[] {
  const { pages } = filmsSchema.parse(answer).query
  return pages
    .toSorted((one, other) => (one.index ?? Infinity) - (other.index ?? Infinity) || 0)
    .flatMap(({ pageid, title, description, fullurl, thumbnail, revisions }) => {
      if (!title) return []
      const [, shortTitle, qualifier] = /^(.*\S)\s*\(([^()]*\bfilm)\)$/i.exec(title) ?? []
      const name = shortTitle ?? title
      const wikitext = revisions[0]?.slots.main.content ?? ''
      const year = yearIn(qualifier) ?? yearIn(description) ?? yearIn(infoboxField(wikitext, 'released'))
      const director = infoboxList(wikitext, 'director') ?? /\bby (.+)$/.exec(description ?? '')?.[1]
      const cover = thumbnail?.source?.split('?')[0]
      return {
        id: String(pageid ?? title),
        name,
        subtitle: joined(year, director),
        coverUrl: cover && /\.(?:jpe?g|png|webp)$/i.test(cover) ? cover : undefined,
        values: known({ year, director, runtime: filmRuntimeMinutes(wikitext), link: fullurl }),
      }
    })
}

const mapBookResults =
  (covers: string) =>
  (answer: unknown): CatalogueResult[] =>
    booksSchema.parse(answer).docs.flatMap((book) => {
      if (!book.title) return []
      const author = book.author_name[0]
      const year = book.first_publish_year
      return {
        id: book.key ?? book.title,
        name: book.title,
        subtitle: joined(author, year),
        coverUrl: book.cover_i ? `${covers}/b/id/${book.cover_i}-L.jpg` : undefined,
        values: known({ author, year, pages: book.number_of_pages_median }),
      }
    })

const upscaleArtworkUrl = (url: string) => url.replace(/\/\d+x\d+(?:bb)?\.(jpg|png)$/i, '/600x600bb.$1')

function mapPodcastResults(answer: unknown): CatalogueResult[] {
  return podcastsSchema.parse(answer).results.flatMap((podcast) => {
    const name = podcast.collectionName ?? podcast.trackName
    if (!name) return []
    const genres = podcast.genres.filter((genre) => genre !== undefined && genre !== 'Podcasts').slice(0, 3) as string[]
    return {
      id: String(podcast.collectionId ?? podcast.trackId ?? name),
      name,
      subtitle: podcast.artistName ?? '',
      coverUrl: podcast.artworkUrl600 ?? (podcast.artworkUrl100 && upscaleArtworkUrl(podcast.artworkUrl100)),
      values: known({ host: podcast.artistName, genres, link: podcast.collectionViewUrl }),
    }
  })
}

/** Throws when the answer is no object at all. */
export const mapCatalogueResults = (
  provider: CatalogueProvider,
  answer: unknown,
  bookCovers: string,
): CatalogueResult[] =>
  ({
    'wikipedia-film': mapFilmResults,
    openlibrary: mapBookResults(bookCovers),
    'itunes-podcast': mapPodcastResults,
  })[provider](answer)
