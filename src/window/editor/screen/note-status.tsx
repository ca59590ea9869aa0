import { useMemo } from 'react'
import { countText } from '../session/count-text.ts'

const numbers = new Intl.NumberFormat()
const named = (count: number, one: string) => `${numbers.format(count)} ${one}${count === 1 ? '' : 's'}`

export function NoteStatus({ text, isUnsaved }: { text: string; isUnsaved: boolean }) {
  const { words, characters } = useMemo(() => countText(text), [text])
  return (
    <footer className="status-bar">
      <span aria-live="polite">{isUnsaved ? 'Not saved yet' : 'Saved'}</span>
      <span className="number end">{named(words, 'word')}</span>
      <span className="number">{named(characters, 'character')}</span>
    </footer>
  )
}
