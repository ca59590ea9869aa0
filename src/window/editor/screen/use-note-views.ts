import { useState } from 'react'
import { noteParts } from './note-parts.ts'

/** Returns the views that can show the note instead of its text, and the one that the user has chosen. */
export function useNoteViews(path: string, text: string, isHidden: boolean) {
  const [id, showView] = useState<string>()
  const views = isHidden ? [] : noteParts.views.entries.filter((one) => one.suits({ path, text }))
  const view = views.find((one) => one.id === id)
  if (id && !view && noteParts.views.find(id)?.standsAlone) showView(undefined)
  return { views, view, showView }
}

export type NoteViews = ReturnType<typeof useNoteViews>
