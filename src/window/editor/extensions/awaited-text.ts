import { Facet, Transaction, type ChangeDesc, type Extension } from '@codemirror/state'
import {
  Decoration,
  ViewPlugin,
  type DecorationSet,
  type EditorView,
  type PluginValue,
  type ViewUpdate,
} from '@codemirror/view'
import type { Anchor } from '../session/anchor.ts'
import type { NoteSession } from '../session/note-session.ts'
import { element } from './element.ts'
import { PlainWidget } from './live-preview/plain-widget.ts'

/** A text on its way into a note. */
interface AwaitedText {
  label: string
  /** What the user had typed to get it. */
  command: string
  onTakenBack?(): void
  anchor: Anchor
}

/** Those of all notes; where several wait at one place, in the order in which they are to stand there. */
let awaited: AwaitedText[] = []

const awaitedIn = (session: NoteSession | null) => awaited.filter(({ anchor }) => session && anchor.session === session)

function forget(text: AwaitedText) {
  awaited = awaited.filter((one) => one !== text)
  text.anchor.release()
}

class AwaitedWidget extends PlainWidget {
  readonly label: string

  constructor(label: string) {
    super()
    this.label = label
  }

  override toDOM() {
    return element('span', 'cm-awaited-text', this.label)
  }
}

const getSession = Facet.define<() => NoteSession | null>()

const sessionOf = ({ state }: Pick<EditorView, 'state'>) => state.facet(getSession)[0]?.() ?? null

const views = new Set<EditorView>()

const viewsOf = (session: NoteSession) => [...views].filter((view) => sessionOf(view) === session)

/** Shows at each place what the note waits for. */
class AwaitedLabels implements PluginValue {
  decorations: DecorationSet = Decoration.none
  #view: EditorView

  constructor(view: EditorView) {
    this.#view = view
    views.add(view)
    this.#draw()
  }

  update({ changes, state, transactions }: ViewUpdate) {
    // The session moves its anchors before it tells an editor of a change, but after the editor in which one is typed.
    const isKnown = transactions.some((transaction) => transaction.annotation(Transaction.remote))
    const unknown = isKnown ? undefined : changes
    if (transactions.some((transaction) => transaction.isUserEvent('undo'))) {
      // Who takes the command back no longer wants what it would bring.
      for (const text of awaitedIn(sessionOf(this.#view))) {
        const at = unknown ? text.anchor.after(unknown) : text.anchor.at
        if (!text.command || state.sliceDoc(at, at + text.command.length) !== text.command) continue
        forget(text)
        text.onTakenBack?.()
      }
    }
    this.#draw(unknown)
  }

  #draw(changes?: ChangeDesc) {
    const widgets = awaitedIn(sessionOf(this.#view)).map(({ label, anchor }) =>
      Decoration.widget({ widget: new AwaitedWidget(label), side: -1 }).range(
        changes ? anchor.after(changes) : anchor.at,
      ),
    )
    this.decorations = Decoration.set(widgets, true)
  }

  destroy() {
    views.delete(this.#view)
  }
}

const labels = ViewPlugin.fromClass(AwaitedLabels, { decorations: ({ decorations }) => decorations })

/** For an editor that shows notes; without a session it shows none just now. */
export const awaitedTexts = (session: () => NoteSession | null): Extension => [getSession.of(session), labels]

export interface AwaitedPlace {
  from: number
  /** What stands up to here is deleted. */
  to: number
  /** Shown in the place of the text until it comes, but never a part of the note. */
  label: string
  /** The user has undone the command, and the text is not wanted any more. */
  onTakenBack?(): void
}

function insertAt({ at }: Anchor, insert: string, session: NoteSession, asking: EditorView) {
  const open = viewsOf(session)
  // Where the command was typed, it can be undone together with what it brought.
  const view = open.includes(asking) ? asking : open[0]
  if (!view) return session.change({ from: at, to: at, insert })
  const changes = view.state.changes({ from: at, insert })
  view.dispatch({ changes, selection: view.state.selection.map(changes, 1), userEvent: 'input.paste' })
}

async function arrive(text: AwaitedText, insert: string, asking: EditorView): Promise<void> {
  const { anchor } = text
  if (anchor.session && !viewsOf(anchor.session).length) await anchor.session.assertFileExists()
  // It may have been locked meanwhile.
  const { session } = anchor
  if (!session) throw new Error('The note was locked.')
  if (!session.isWritable) throw new Error('The note can only be read.')
  // What waits at the same place goes behind the text that arrives.
  const all = awaitedIn(session)
  const later = all.slice(all.indexOf(text) + 1)
  for (const one of later) one.anchor.side = 1
  insertAt(anchor, insert, session, asking)
  for (const one of later) one.anchor.side = -1
  // Without an editor nobody else has it saved. The session tells of a failure, keeps the text and tries again.
  if (!viewsOf(session).length) await session.save('auto')
}

/**
 * Keeps a place for a text that comes later. The returned function puts the text there, wherever that is by then, also
 * when the user has gone on to another note and renamed this one; it throws when the note can't be changed.
 */
export function awaitText(view: EditorView, { label, from, to, onTakenBack }: AwaitedPlace) {
  const anchor = sessionOf(view)?.hold(to)
  if (!anchor) throw new Error('No note is shown here.')
  const text: AwaitedText = { label, command: view.state.sliceDoc(from, to), onTakenBack, anchor }
  const before = awaited.findLastIndex((one) => one.anchor.session === anchor.session && one.anchor.at <= to)
  awaited = awaited.toSpliced(before + 1, 0, text)
  view.dispatch({
    changes: { from, to },
    selection: { anchor: from },
    scrollIntoView: true,
    userEvent: 'input.complete',
  })
  return async (insert: string): Promise<void> => {
    // The command was undone.
    if (!awaited.includes(text)) return
    try {
      if (insert) await arrive(text, insert, view)
    } finally {
      const open = text.anchor.session ? viewsOf(text.anchor.session) : []
      forget(text)
      // Nothing else need have changed, and the label is to go.
      for (const one of open) one.dispatch({})
    }
  }
}
