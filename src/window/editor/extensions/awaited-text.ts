import { StateEffect, StateField, Transaction } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'

/** A text on its way into a note. */
interface AwaitedText {
  /** Null in what is not saved yet. */
  notePath: string | null
  placeholder: string
}

interface Place {
  awaited: AwaitedText
  from: number
  to: number
}

const addPlace = StateEffect.define<Place>()

/** Where each text will stand, however what is around it changes meanwhile. */
export const awaitedTexts = StateField.define<readonly Place[]>({
  create: () => [],
  update(places, { changes, docChanged, effects }) {
    let kept = places
    if (docChanged && kept.length) {
      kept = kept
        .map(({ awaited, from, to }) => ({ awaited, from: changes.mapPos(from, 1), to: changes.mapPos(to, -1) }))
        .filter(({ from, to }) => from < to)
    }
    for (const effect of effects) if (effect.is(addPlace)) kept = [...kept, effect.value]
    return kept
  },
})

/** What each note waits for, in the order of the places. */
const waitingNotes = new Map<string, AwaitedText[]>()

function forget(awaited: AwaitedText) {
  const { notePath } = awaited
  const all = notePath === null ? undefined : waitingNotes.get(notePath)
  if (!all) return
  all.splice(all.indexOf(awaited), 1)
  if (!all.length) waitingNotes.delete(notePath!)
}

function finishShown(view: EditorView, awaited: AwaitedText, text: string): boolean {
  const { state } = view
  const place = view.dom.isConnected && state.field(awaitedTexts, false)?.find((one) => one.awaited === awaited)
  if (!place) return false
  // Whoever wrote into the placeholder keeps what was written.
  const from = state.sliceDoc(place.from, place.to) === awaited.placeholder ? place.from : place.to
  const selection = state.selection.map(state.changes({ from, to: place.to, insert: text }))
  // Undoing then takes the text away and does not bring the placeholder back.
  view.dispatch({ changes: { from, to: place.to }, annotations: Transaction.addToHistory.of(false) })
  if (text) view.dispatch({ changes: { from, insert: text }, selection, userEvent: 'input.paste' })
  return true
}

export interface AwaitedPlace extends AwaitedText {
  from: number
  /** What stands up to here gives way to the placeholder. */
  to: number
  /** Changes a note that is not shown here any more; null leaves it as it is. */
  editNote(path: string, change: (text: string) => string | null): Promise<unknown>
}

/**
 * Keeps a place for a text that comes later. The returned function puts the text in place of the placeholder, wherever
 * that stands by then, also when the user has gone on to another note; null leaves the placeholder as it is.
 */
export function awaitText(view: EditorView, { from, to, editNote, ...awaited }: AwaitedPlace) {
  const { notePath, placeholder } = awaited
  const end = from + placeholder.length
  if (notePath !== null) {
    const all = waitingNotes.get(notePath) ?? []
    const before = view.state.field(awaitedTexts).filter((place) => place.from < from)
    all.splice(Math.max(0, ...before.map((place) => all.indexOf(place.awaited) + 1)), 0, awaited)
    waitingNotes.set(notePath, all)
  }
  view.dispatch({
    changes: view.state.sliceDoc(from, to) === placeholder ? [] : { from, to, insert: placeholder },
    selection: { anchor: end },
    effects: addPlace.of({ awaited, from, to: end }),
    scrollIntoView: true,
    userEvent: 'input.paste',
  })

  return async (text: string | null): Promise<void> => {
    try {
      if (text === null || finishShown(view, awaited, text) || notePath === null) return
      const same = waitingNotes.get(notePath)!.filter((one) => one.placeholder === placeholder)
      await editNote(notePath, (note) => {
        const parts = note.split(placeholder)
        const index = same.indexOf(awaited)
        if (index >= parts.length - 1) return null
        return parts.slice(0, index + 1).join(placeholder) + text + parts.slice(index + 1).join(placeholder)
      })
    } finally {
      forget(awaited)
    }
  }
}
