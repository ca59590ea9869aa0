import type { CollectionField, CollectionTemplate } from './collection-types.ts'

const status = (...options: string[]): CollectionField => ({
  key: 'status',
  label: 'Status',
  type: 'choice',
  options,
  quick: true,
  card: true,
})
const rating: CollectionField = { key: 'rating', label: 'Rating', type: 'rating', max: 5, halves: true, card: true }
const genres: CollectionField = { key: 'genres', label: 'Genres', type: 'tags' }
const link: CollectionField = { key: 'link', label: 'Link', type: 'url' }

export const COLLECTION_TEMPLATES: readonly CollectionTemplate[] = [
  {
    id: 'movies',
    name: 'Movies',
    description: 'Films to watch, with your ratings and reviews.',
    icon: 'film',
    fields: [
      status('Want to watch', 'Watched'),
      rating,
      { key: 'year', label: 'Year', type: 'number' },
      { key: 'director', label: 'Director', type: 'text' },
      genres,
      { key: 'runtime', label: 'Runtime', type: 'number', unit: 'min' },
      { key: 'watched', label: 'Watched on', type: 'date' },
      link,
    ],
    matchKey: ['year'],
    sections: ['Review'],
    provider: 'wikipedia-film',
    searchHint: 'Search movies, e.g. Dune',
  },
  {
    id: 'books',
    name: 'Books',
    description: 'Your reading list, summaries and highlights.',
    icon: 'book',
    fields: [
      status('Want to read', 'Reading', 'Finished'),
      rating,
      { key: 'author', label: 'Author', type: 'text' },
      { key: 'year', label: 'First published', type: 'number' },
      { key: 'pages', label: 'Pages', type: 'number', unit: 'pages' },
      genres,
      { key: 'started', label: 'Started', type: 'date' },
      { key: 'finished', label: 'Finished', type: 'date' },
    ],
    matchKey: ['author'],
    sections: ['Summary', 'Highlights'],
    provider: 'openlibrary',
    searchHint: 'Search books by title or author',
  },
  {
    id: 'podcasts',
    name: 'Podcasts',
    description: 'Shows to follow and episodes worth remembering.',
    icon: 'podcast',
    fields: [
      status('Want to try', 'Listening', 'Stopped'),
      rating,
      { key: 'host', label: 'Host', type: 'text' },
      genres,
      link,
    ],
    matchKey: [],
    sections: ['Notes'],
    provider: 'itunes-podcast',
    searchHint: 'Search podcasts, e.g. Radiolab',
  },
]
