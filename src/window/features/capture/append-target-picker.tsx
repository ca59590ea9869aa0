import { FileText, Search } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { createBestFew } from '#core/lib/best-few.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { displayName } from '#core/note-files/note-titles.ts'
import type { ListMatches } from '#core/search/list-search.ts'
import { createNameMatcher } from '#core/search/name-matcher.ts'
import { Icon, TextField, usePaletteListNavigation } from '#core/ui/index.ts'
import { appStore, findNote } from '#core/workspace/index.ts'
import { isMarkdownNotePath } from '#shared/paths/index.ts'
import { quickCaptureFacade } from './quick-capture-facade.ts'
import styles from './capture.module.css'

const CAPTURE_PICKER_LIMIT = 8

/** Leaves out folders, files that are no text, and locked notes. */
const isCandidate = ({ path, isDirectory }: NoteRecord) => !isDirectory && isMarkdownNotePath(path)

/** Returns the notes to which the user appended last. If there are none, the newest notes. */
function suggestedNotes(notes: readonly NoteRecord[]): NoteRecord[] {
  const recent = quickCaptureFacade.loadRecentTargets().map((path) => findNote(notes, path))
  const known = recent.filter((note) => note !== undefined)
  if (known.length) return known
  const newest = createBestFew<NoteRecord>(CAPTURE_PICKER_LIMIT, (one, other) => +other.modified - +one.modified)
  for (const note of notes) if (isCandidate(note)) newest.take(note)
  return newest.entries
}

/** Until a search is done, this returns the notes that were found before. */
function useCandidates(query: string): ListMatches<NoteRecord> {
  const notes = appStore((state) => state.notes)
  const [findNames] = useState(createNameMatcher)
  const [found, setFound] = useState<ListMatches<NoteRecord>>()
  const suggested = useMemo(() => suggestedNotes(notes), [notes])
  const words = query.trim()
  useEffect(() => {
    if (!words) return
    let isCurrent = true
    const isWanted = () => isCurrent
    const root = appStore.getState().vaultPath ?? ''
    void findNames({ notes, root, words, limit: CAPTURE_PICKER_LIMIT, passes: isCandidate, isWanted }).then(
      (best) => isCurrent && setFound({ items: [...best.found, ...best.guesses], areGuesses: !best.found.length }),
    )
    return () => void (isCurrent = false)
  }, [findNames, words, notes])
  return words && found ? found : { items: suggested, areGuesses: false }
}

interface AppendTargetPickerProps {
  takesFocus: boolean
  onChoose(note: NoteRecord): void
}

export function AppendTargetPicker({ takesFocus, onChoose }: AppendTargetPickerProps) {
  const [query, setQuery] = useState('')
  const { items, areGuesses } = useCandidates(query)
  const field = useRef<HTMLInputElement>(null)
  const { selectedIndex, setSelectedIndex, handleKeyDown, resultsRef } = usePaletteListNavigation({
    items,
    areGuesses,
    onSelect: onChoose,
  })
  useEffect(() => {
    if (takesFocus) field.current?.focus()
  }, [takesFocus])
  useEffect(() => setSelectedIndex(null), [items, setSelectedIndex])
  return (
    <div className={styles.picker}>
      <TextField
        ref={field}
        icon={Search}
        label="Search notes to append to"
        placeholder="Search notes to append to..."
        role="combobox"
        aria-expanded={items.length > 0}
        aria-controls="capture-targets"
        aria-activedescendant={selectedIndex < 0 ? undefined : `capture-target-${selectedIndex}`}
        value={query}
        onChange={setQuery}
        onKeyDown={handleKeyDown}
      />
      <div
        className={styles.targets}
        ref={resultsRef}
        id="capture-targets"
        role="listbox"
        aria-label="Notes"
        hidden={!items.length}
      >
        {items.map((note, index) => (
          <div
            key={note.path}
            id={`capture-target-${index}`}
            data-index={index}
            role="option"
            aria-selected={index === selectedIndex}
            // The focus stays in the field.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onChoose(note)}
          >
            <Icon of={FileText} />
            <span className="cut">{displayName(note.path)}</span>
          </div>
        ))}
      </div>
    </div>
  )
}
