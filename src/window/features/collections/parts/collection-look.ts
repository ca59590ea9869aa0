import { Book, Film, Podcast } from 'lucide-react'
import type { IconShape } from '#core/ui/index.ts'

interface CollectionLook {
  icon: IconShape
  coverShape: 'portrait' | 'square'
  /** What an entry is called, as in "Add a book". */
  entryNoun: string
}

const LOOKS: Partial<Record<string, CollectionLook>> = {
  film: { icon: Film, coverShape: 'portrait', entryNoun: 'movie' },
  book: { icon: Book, coverShape: 'portrait', entryNoun: 'book' },
  podcast: { icon: Podcast, coverShape: 'square', entryNoun: 'podcast' },
}

/** How a collection is shown, by its icon. */
export const collectionLook = ({ icon }: { icon: string }): CollectionLook =>
  LOOKS[icon] ?? { icon: Book, coverShape: 'portrait', entryNoun: 'entry' }
