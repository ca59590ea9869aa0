import type { EditorView } from '@codemirror/view'
import { getDocText } from '../dialect/index.ts'
import { holdRange } from '../extensions/setup/index.ts'
import { applyTemplateChanges } from './apply-changes.ts'
import { renderTemplateForNote } from './render-template.ts'

export interface TemplateInsertion {
  view: EditorView
  /** What the template takes the place of. */
  from: number
  to: number
  notePath: string | null
  rawContent: string
  selection?: string
  vaultPath?: string | null
}

const plainLines = (text: string) => text.replace(/\r\n?/g, '\n')

/**
 * Renders a template for the note on show and puts it there, though the user types or opens another note meanwhile.
 * Returns why it is not there, or null.
 */
export async function insertTemplate({ view, from, to, ...request }: TemplateInsertion): Promise<string | null> {
  const held = holdRange(view, from, to)
  try {
    const rendered = await renderTemplateForNote({ ...request, activeContent: getDocText(view.state.doc) })
    if (rendered.error) return rendered.error
    const place = held.get()
    if (!place) return 'The note is not on show any more'
    if (view.state.readOnly) return 'The note can only be read'
    const text = plainLines(rendered.text)
    const caret = rendered.cursorOffset === null ? text : plainLines(rendered.text.slice(0, rendered.cursorOffset))
    view.dispatch({
      changes: { ...place, insert: text },
      selection: { anchor: place.from + caret.length },
      scrollIntoView: true,
      userEvent: 'input.complete',
    })
    if (request.notePath && rendered.sideEffects) await applyTemplateChanges(request.notePath, rendered.sideEffects)
    return null
  } finally {
    held.release()
  }
}

/** What a slash command knows of its place. */
export interface TypedCommand {
  view: EditorView
  from: number
  /** The end of the typed command. */
  pos: number
  selectedText?: string
  notePath?: string | null
}

let isInserting = false

/** Puts a template in the place of a typed command. While another one is on its way nothing happens. */
export async function insertTemplateAtCursor(command: TypedCommand, rawContent: string): Promise<boolean> {
  if (isInserting) return false
  isInserting = true
  try {
    const { view, from, pos: to, notePath = null, selectedText: selection } = command
    const error = await insertTemplate({ view, from, to, notePath, rawContent, selection })
    if (error) console.warn('[templates] render failed, leaving editor unchanged:', error)
    return error === null
  } finally {
    isInserting = false
  }
}
