import { FileX } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { appStore, unsavedNotes } from '#core/stores/index.ts'
import { Button, EmptyState } from '#core/ui/index.ts'
import { countText } from '../session/count-text.ts'
import { NoteView } from './note-view.ts'
import { openLinkedNote } from './open-linked-note.ts'
import './note.css'

const numbers = new Intl.NumberFormat()
const named = (count: number, one: string) => `${numbers.format(count)} ${one}${count === 1 ? '' : 's'}`

function closeTabsOf(path: string) {
  const { tabs, closeTab } = appStore.getState()
  for (const tab of tabs) if (tab.path === path) closeTab(tab.id)
}

export default function NotePane({ path }: { path: string }) {
  const host = useRef<HTMLDivElement>(null)
  const view = useRef<NoteView>(null)
  const [counts, setCounts] = useState<ReturnType<typeof countText> | null>(null)
  const [missing, setMissing] = useState<string | null>(null)
  const unsaved = unsavedNotes(({ paths }) => paths.has(path))

  useEffect(() => {
    if (!host.current) return
    let timer = 0
    let counted = false
    const shown = new NoteView(host.current, {
      onText(text) {
        clearTimeout(timer)
        timer = window.setTimeout(() => setCounts(countText(text())), counted ? 300 : 0)
        counted = true
      },
      openLink: openLinkedNote,
    })
    view.current = shown
    return () => {
      clearTimeout(timer)
      shown.destroy()
    }
  }, [])

  useEffect(() => {
    view.current?.open(path).then(
      () => setMissing(null),
      (error: unknown) => {
        console.warn('[Editor] open failed:', error)
        setMissing(path)
      },
    )
  }, [path])

  return (
    <>
      <div className="surface" ref={host} hidden={missing === path} />
      {missing === path && (
        <div className="surface">
          <EmptyState icon={FileX} title="This note can't be read">
            It may have been moved or deleted outside Yorv
            <Button onClick={() => closeTabsOf(path)}>Close tab</Button>
          </EmptyState>
        </div>
      )}
      <footer className="status-bar">
        <span aria-live="polite">{unsaved ? 'Not saved yet' : 'Saved'}</span>
        {counts && (
          <>
            <span className="number end">{named(counts.words, 'word')}</span>
            <span className="number">{named(counts.characters, 'character')}</span>
          </>
        )}
      </footer>
    </>
  )
}
