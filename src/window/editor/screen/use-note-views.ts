import { useState } from 'react'
import { createStore, useStore } from 'zustand'
import type { MarkdownEditor, ShownNote } from './markdown-editor.ts'
import { noteParts } from './note-parts.ts'

const noNeed = createStore(() => false)

/**
 * Returns the views that can show the note instead of its text, and the one that does. What the user has chosen also
 * holds for the next notes of the pane, but a note that has opened as text stays text: a board must not take its place
 * as soon as somebody writes a task. Nor does it when the note is opened to write in it, or at a certain place.
 */
export function useNoteViews(editor: MarkdownEditor | null, path: string, shown: ShownNote, isHidden: boolean) {
  const { state, visit } = shown
  const [id, setId] = useState<string>()
  const [settled, settle] = useState<{ visit?: object; asText: boolean }>({ asText: true })
  const text = shown.text || editor?.text || ''
  const views = isHidden ? [] : noteParts.views.entries.filter((one) => one.suits({ path, text }))
  const chosen = views.find((one) => one.id === id)
  if (id && !chosen && noteParts.views.find(id)?.standsAlone) setId(undefined)
  const needsText = useStore(editor?.needsText ?? noNeed) && !chosen?.standsAlone
  const isNew = visit !== settled.visit
  const isText = needsText || (state === 'loaded' && !chosen)
  if ((state === 'loaded' && isNew) || (isText && !settled.asText)) settle({ visit, asText: isText })
  function showView(next?: string) {
    setId(next)
    editor?.needsText.setState(false)
    settle({ visit, asText: false })
  }
  return { views, view: settled.asText ? undefined : chosen, showView }
}

export type NoteViews = ReturnType<typeof useNoteViews>
