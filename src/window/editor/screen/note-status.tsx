import { useMemo } from 'react'
import { unsavedNotes } from '#core/workspace/index.ts'
import { countText } from '../session/count-text.ts'
import { noteParts, type NotePartProps } from './note-parts.ts'

const numbers = new Intl.NumberFormat()
const named = (count: number, one: string) => `${numbers.format(count)} ${one}${count === 1 ? '' : 's'}`

function SaveState({ path }: NotePartProps) {
  const isUnsaved = unsavedNotes(({ paths }) => paths.has(path))
  return <span aria-live="polite">{isUnsaved ? 'Not saved yet' : 'Saved'}</span>
}

noteParts.status.add({ id: 'saved', View: SaveState })

export function NoteStatus({ text, ...note }: NotePartProps & { text: string }) {
  const { words, characters } = useMemo(() => countText(text), [text])
  return (
    <footer className="status-bar">
      {noteParts.status.entries.map(({ id, View }) => (
        <View key={id} {...note} />
      ))}
      <span className="number end">{named(words, 'word')}</span>
      <span className="number">{named(characters, 'character')}</span>
    </footer>
  )
}
