import { useEffect, useState } from 'react'
import type { NoteRecord } from '#core/note-files/index.ts'

/** In milliseconds, the length of the animation in the style sheet. */
const FADE_MS = 200

interface Entry {
  note: NoteRecord
  place: number
  isLeaving: boolean
}

/** The notes, and for a moment those that have just left the list, where they were. */
export function useFadingNotes(notes: readonly NoteRecord[]): Entry[] {
  const [last, setLast] = useState(notes)
  const [gone, setGone] = useState<readonly Entry[]>([])
  if (notes !== last) {
    const left = new Set(notes.map(({ path }) => path))
    setLast(notes)
    setGone(last.map((note, place) => ({ note, place, isLeaving: true })).filter(({ note }) => !left.has(note.path)))
  }
  useEffect(() => {
    if (gone.length === 0) return
    const timer = setTimeout(setGone, FADE_MS, [])
    return () => clearTimeout(timer)
  }, [gone])
  const entries = notes.map((note, place) => ({ note, place, isLeaving: false }))
  for (const entry of gone) entries.splice(entry.place, 0, entry)
  return entries
}
