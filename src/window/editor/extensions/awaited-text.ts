import { Transaction } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { holdRange, type HeldRange } from './setup/held-range.ts'

/** A text on its way into a note. */
interface AwaitedText {
  placeholder: string
  range: HeldRange
}

/** What each note waits for, in the order of the placeholders. */
const waitingNotes = new Map<string, AwaitedText[]>()

function remember(notePath: string, awaited: AwaitedText, from: number) {
  const all = waitingNotes.get(notePath) ?? []
  const before = all.findLastIndex(({ range }) => (range.get()?.from ?? Infinity) < from)
  waitingNotes.set(notePath, all.toSpliced(before + 1, 0, awaited))
}

function forget(notePath: string, awaited: AwaitedText) {
  const rest = waitingNotes.get(notePath)!.filter((one) => one !== awaited)
  if (rest.length) waitingNotes.set(notePath, rest)
  else waitingNotes.delete(notePath)
}

function finishShown(view: EditorView, { placeholder, range }: AwaitedText, text: string): boolean {
  const { state } = view
  const place = range.get()
  if (!place || place.from === place.to) return false
  // Whoever wrote into the placeholder keeps what was written.
  const from = state.sliceDoc(place.from, place.to) === placeholder ? place.from : place.to
  const selection = state.selection.map(state.changes({ from, to: place.to, insert: text }))
  // Undoing then takes the text away and does not bring the placeholder back.
  view.dispatch({ changes: { from, to: place.to }, annotations: Transaction.addToHistory.of(false) })
  if (text) view.dispatch({ changes: { from, insert: text }, selection, userEvent: 'input.paste' })
  return true
}

export interface AwaitedPlace {
  from: number
  /** What stands up to here gives way to the placeholder. */
  to: number
  /** A text that nobody types: the note's file is searched for it when the editor shows another one. */
  placeholder: string
  /** Null in what is not saved yet. */
  notePath: string | null
  /** Changes a note that is not shown here any more; null leaves it as it is. */
  editNote(path: string, change: (text: string) => string | null): Promise<unknown>
}

/**
 * Keeps a place for a text that comes later. The returned function puts the text in place of the placeholder, wherever
 * that stands by then, also when the user has gone on to another note.
 */
export function awaitText(view: EditorView, { from, to, placeholder, notePath, editNote }: AwaitedPlace) {
  const end = from + placeholder.length
  view.dispatch({
    changes: { from, to, insert: placeholder },
    selection: { anchor: end },
    scrollIntoView: true,
    userEvent: 'input.paste',
  })
  const awaited = { placeholder, range: holdRange(view, from, end) }
  if (notePath !== null) remember(notePath, awaited, from)

  return async (text: string): Promise<void> => {
    try {
      if (finishShown(view, awaited, text) || notePath === null) return
      const same = waitingNotes.get(notePath)!.filter((one) => one.placeholder === placeholder)
      await editNote(notePath, (note) => {
        const parts = note.split(placeholder)
        const index = same.indexOf(awaited)
        if (index >= parts.length - 1) return null
        return parts.slice(0, index + 1).join(placeholder) + text + parts.slice(index + 1).join(placeholder)
      })
    } finally {
      awaited.range.release()
      if (notePath !== null) forget(notePath, awaited)
    }
  }
}
