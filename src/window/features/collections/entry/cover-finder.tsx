import { Search, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import type {
  CollectionDefinition,
  CollectionEntry,
  CollectionLookupAnswer,
  CollectionLookupResult,
} from '#core/collections/index.ts'
import { IconButton, selectWhenDrawn, Spinner, TextField } from '#core/ui/index.ts'
import { LookupFace } from '../parts/lookup-face.tsx'
import parts from '../parts/parts.module.css'
import { createTitleSearch } from '../quick-add/title-search.ts'
import styles from './entry.module.css'

function lineOf({ subtitle, coverUrl }: CollectionLookupResult): string | undefined {
  return subtitle || (coverUrl ? undefined : 'No cover, details only')
}

interface CoverFinderProps {
  definition: CollectionDefinition
  entry: CollectionEntry
  onClose(): void
  onPicked(result: CollectionLookupResult): Promise<void>
}

/** Looks the entry up in the catalogue, for its cover and details. */
export function CoverFinder({ definition, entry, onClose, onPicked }: CoverFinderProps) {
  const [text, setText] = useState(entry.name)
  const [{ results, error }, setAnswer] = useState<CollectionLookupAnswer>({ results: [] })
  const [isSearching, setSearching] = useState(true)
  const [picked, setPicked] = useState<CollectionLookupResult | null>(null)
  const [{ search, stop }] = useState(() =>
    createTitleSearch(definition, (found) => {
      setAnswer(found)
      setSearching(false)
    }),
  )
  useEffect(() => {
    search(text)
    return stop
  }, [search, stop, text])

  function change(typed: string) {
    setText(typed)
    setSearching(typed.trim() !== '')
    if (!typed.trim()) setAnswer({ results: [] })
  }

  async function pick(result: CollectionLookupResult) {
    setPicked(result)
    await onPicked(result)
    setPicked(null)
  }

  return (
    <div className={styles.finder}>
      <div>
        <TextField
          ref={selectWhenDrawn}
          autoFocus
          label="Search for a cover"
          icon={Search}
          value={text}
          onChange={change}
        />
        {isSearching && <Spinner />}
        <IconButton icon={X} label="Close cover search" onClick={onClose} />
      </div>
      <ul>
        {results.map((result) => (
          <li key={result.id}>
            <button
              type="button"
              className={`row ${parts.found}`}
              disabled={picked !== null}
              onClick={() => void pick(result)}
            >
              <LookupFace
                definition={definition}
                result={result}
                line={result === picked ? 'Saving the cover…' : lineOf(result)}
              />
            </button>
          </li>
        ))}
      </ul>
      {!isSearching && !results.length && (
        <p className="hint" role="status">
          {error ?? 'Nothing found. Try the exact title or add the author.'}
        </p>
      )}
    </div>
  )
}
