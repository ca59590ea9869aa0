import { Search, SearchX, X } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { getRuntime } from '#core/context/index.ts'
import { notesController, openToWrite, useTextAfter } from '#core/notes/index.ts'
import type { SidebarPanelProps } from '#core/registry/views.ts'
import { matchInSight } from '#core/search/match-in-sight.ts'
import { searchNotes, type SearchHit } from '#core/search/search-notes.ts'
import { appStore, findNote } from '#core/workspace/index.ts'
import { EmptyState, IconButton, TextField } from '#core/ui/index.ts'
import { pathDirName } from '#shared/paths/index.ts'
import './search-panel.css'

/** One or two letters begin half the words of a large vault: that search takes a second, and is mostly typed over. */
const typingPause = (words: string) => (/(?:^|\s)\S{1,2}\s*$/.test(words) ? 300 : 90)

/** Finds notes by their words, while they are typed. */
export default function SearchPanel({ asked, onClose }: SidebarPanelProps) {
  const [words, setWords] = useState('')
  const [hits, setHits] = useState<SearchHit[] | null>(null)
  const [place, setPlace] = useState(0)
  const root = appStore((state) => state.vaultPath) ?? ''
  const field = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const running = useRef<Promise<SearchHit[]>>(null)

  useTextAfter(true)
  useEffect(() => field.current?.select(), [asked])
  useEffect(() => {
    let late = false
    const timer = setTimeout(
      async () => {
        if (!words.trim()) return setHits(null)
        // One at a time: the last words would wait for the searches of all that were typed before.
        await running.current
        if (late) return
        const found = await (running.current = searchNotes(getRuntime().adapters.db, words).catch(failed))
        if (late) return
        // The index may still know notes that are gone.
        setHits(found.filter((hit) => findNote(appStore.getState().notes, hit.path)))
        setPlace(0)
      },
      words.trim() ? typingPause(words) : 0,
    )
    return () => {
      late = true
      clearTimeout(timer)
    }
  }, [words])
  useEffect(() => {
    void list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [place])

  const onKeyDown = (event: KeyboardEvent) => {
    const hit = hits?.[place]
    if (event.key === 'Escape') onClose()
    else if (event.key === 'ArrowDown') setPlace(Math.min(place + 1, (hits?.length ?? 1) - 1))
    else if (event.key === 'ArrowUp') setPlace(Math.max(place - 1, 0))
    else if (event.key === 'Enter' && hit && !event.nativeEvent.isComposing)
      openToWrite(hit.path, event.ctrlKey, 'search')
    else return
    event.preventDefault()
  }

  return (
    <div className="search-panel">
      <div className="search-field">
        <TextField
          ref={field}
          label="Search notes"
          placeholder="Search..."
          icon={Search}
          value={words}
          onChange={setWords}
          onKeyDown={onKeyDown}
          role="combobox"
          aria-expanded={Boolean(hits?.length)}
          aria-controls="search-hits"
          aria-activedescendant={hits?.length ? `hit-${place}` : undefined}
          autoFocus
        />
        <IconButton icon={X} label="Close search" keys="Esc" onClick={onClose} />
      </div>
      {hits?.length === 0 && (
        <EmptyState icon={SearchX} title="Nothing found">
          No note has all of these words
        </EmptyState>
      )}
      <div className="sidebar-hits" id="search-hits" role="listbox" aria-label="Notes found" ref={list}>
        {hits?.map((hit, number) => (
          <button
            key={hit.path}
            id={`hit-${number}`}
            type="button"
            className="row search-hit"
            role="option"
            tabIndex={-1}
            aria-selected={number === place}
            onClick={(event) => {
              setPlace(number)
              notesController.open(hit.path, event.ctrlKey || event.metaKey, 'search')
            }}
          >
            <span>
              <b className="cut">{hit.title}</b>
              <span className="found">
                {matchInSight(hit.snippet).map((text, piece) => (piece % 2 ? <mark key={piece}>{text}</mark> : text))}
              </span>
              {pathDirName(hit.path) !== root && (
                <small className="cut">{pathDirName(hit.path).slice(root.length + 1)}</small>
              )}
            </span>
          </button>
        ))}
      </div>
    </div>
  )
}

function failed(error: unknown): SearchHit[] {
  console.error('[Search] query failed:', error)
  return []
}
