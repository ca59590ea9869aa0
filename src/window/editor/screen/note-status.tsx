import { useMemo } from 'react'
import { useLasting } from '#core/lib/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { unsavedNotes } from '#core/workspace/index.ts'
import { countWords } from '#shared/notes/index.ts'
import { FILE_DELETED, useDeletedFile } from './deleted-file.ts'
import { noteParts, type NotePartProps } from './note-parts.ts'

const STATUS_HEIGHT = '--yorv-editor-status-height'
const numbers = new Intl.NumberFormat()
const named = (count: number, one: string) => `${numbers.format(count)} ${one}${count === 1 ? '' : 's'}`

/** A screen reader reads "Not saved yet" only after this time. A failed save has its own message. */
const LATE = 10_000

function SaveState({ path }: NotePartProps) {
  const isUnsaved = unsavedNotes(({ paths }) => paths.has(path))
  const isLate = useLasting(isUnsaved, LATE)
  const isDeleted = useDeletedFile(path)
  return (
    <span>
      {isDeleted ? FILE_DELETED : isUnsaved ? 'Not saved yet' : 'Saved'}
      <span className="hidden" role="status">
        {isDeleted ? FILE_DELETED : isLate && 'Not saved yet'}
      </span>
    </span>
  )
}

noteParts.status.add({ id: 'saved', View: SaveState })

/** Publishes the bar's height, since the phone's formatting bar is placed above it. */
function tellHeight(bar: HTMLElement | null) {
  if (!bar) return
  const { style } = document.documentElement
  const observer = new ResizeObserver(() => style.setProperty(STATUS_HEIGHT, `${bar.offsetHeight}px`))
  observer.observe(bar)
  return () => {
    observer.disconnect()
    style.removeProperty(STATUS_HEIGHT)
  }
}

export function NoteStatus({ text, ...note }: NotePartProps & { text: string }) {
  const words = useMemo(() => countWords(text), [text])
  return (
    <footer className="status-bar" ref={isNativeMobile() ? tellHeight : undefined}>
      {noteParts.status.entries.map(({ id, View }) => (
        <View key={id} {...note} />
      ))}
      <span className="number end">{named(words, 'word')}</span>
      <span className="number">{named(text.length, 'character')}</span>
    </footer>
  )
}
