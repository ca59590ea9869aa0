import type { Text } from '@codemirror/state'
import { sectionOfNote } from './note-section.ts'

const MOST_CHARACTERS = 8000

export interface PreviewText {
  text: string
  isCut: boolean
}

/** The beginning of a note, or of the part that a link names. */
export function previewText(note: Text, anchor = ''): PreviewText {
  const text = (sectionOfNote(note, anchor) ?? sectionOfNote(note, ''))!.trimStart()
  if (text.length <= MOST_CHARACTERS) return { text, isCut: false }
  const lineBreak = text.lastIndexOf('\n', MOST_CHARACTERS)
  return { text: text.slice(0, lineBreak > 0 ? lineBreak : MOST_CHARACTERS), isCut: true }
}
