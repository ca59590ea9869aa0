import { ChangeSet, type Text } from '@codemirror/state'
import {
  Decoration,
  ViewPlugin,
  type DecorationSet,
  type EditorView,
  type PluginValue,
  type ViewUpdate,
} from '@codemirror/view'
import { findAppBridge } from '#core/runtime/index.ts'
import { changesBetween } from '#shared/notes/index.ts'
import { pathAfterMove } from '#shared/paths/index.ts'
import { element } from './element.ts'
import { shownNote } from './inline/picture-places.ts'
import { PlainWidget } from './live-preview/plain-widget.ts'

/** A text on its way into a note. */
interface AwaitedText {
  label: string
  /** What the user had typed to get it. */
  command: string
  onTakenBack?(): void
  /** Null in what is not saved yet. */
  notePath: string | null
  /** Where it goes, and the note's text when it was last on show. */
  at: number
  doc: Text
  /** Null while the editor shows another note. */
  editor: AwaitedTexts | null
}

/** Those of notes that are not on show. */
let left: AwaitedText[] = []

const placeIn = ({ doc, at }: AwaitedText, note: string): number =>
  ChangeSet.of(changesBetween(doc.toString(), note), doc.length).mapPos(at)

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

/** The texts that one note waits for, in the order of their places. */
class AwaitedTexts implements PluginValue {
  decorations: DecorationSet = Decoration.none
  #view: EditorView
  #notePath: string | null
  #texts: AwaitedText[]
  #arriving: AwaitedText | null = null

  constructor(view: EditorView) {
    this.#view = view
    this.#notePath = view.state.facet(shownNote)()
    this.#texts = left.filter(({ notePath }) => notePath === this.#notePath)
    left = left.filter((text) => !this.#texts.includes(text))
    const { doc } = view.state
    for (const text of this.#texts) Object.assign(text, { at: placeIn(text, doc.toString()), doc, editor: this })
    this.#draw()
  }

  update({ changes, state, transactions }: ViewUpdate) {
    const isUndo = transactions.some((transaction) => transaction.isUserEvent('undo'))
    // Who takes the command back no longer wants what it would bring.
    const isWanted = ({ command, at }: AwaitedText) =>
      !isUndo || !command || state.sliceDoc(at, at + command.length) !== command
    // A renamed note stays on show.
    this.#notePath = state.facet(shownNote)() ?? this.#notePath
    let side = -1
    for (const text of this.#texts) {
      // What waits at the same place goes behind the text that arrives.
      if (text === this.#arriving) side = 1
      Object.assign(text, { at: changes.mapPos(text.at, side), doc: state.doc, notePath: this.#notePath })
    }
    const unwanted = this.#texts.filter((text) => !isWanted(text))
    this.#texts = this.#texts.filter((text) => text !== this.#arriving && !unwanted.includes(text))
    for (const { onTakenBack } of unwanted) onTakenBack?.()
    this.#draw()
  }

  #draw() {
    const widgets = this.#texts.map(({ label, at }) =>
      Decoration.widget({ widget: new AwaitedWidget(label), side: -1 }).range(at),
    )
    this.decorations = Decoration.set(widgets, true)
  }

  add({ label, from, to, onTakenBack }: AwaitedPlace): AwaitedText {
    const { doc } = this.#view.state
    const command = doc.sliceString(from, to)
    const text: AwaitedText = { label, command, onTakenBack, notePath: this.#notePath, at: to, doc, editor: this }
    const before = this.#texts.findLastIndex(({ at }) => at <= to)
    this.#texts = this.#texts.toSpliced(before + 1, 0, text)
    this.#view.dispatch({
      changes: { from, to },
      selection: { anchor: from },
      scrollIntoView: true,
      userEvent: 'input.complete',
    })
    return text
  }

  /** False when the note has just been left: what is changed here isn't saved any more. */
  insert(awaited: AwaitedText, insert: string): boolean {
    if (!this.#texts.includes(awaited)) return true
    const { state } = this.#view
    if (this.#notePath !== null && state.facet(shownNote)() === null) {
      this.#texts = this.#texts.filter((text) => text !== awaited)
      return false
    }
    const changes = state.changes({ from: awaited.at, insert })
    this.#arriving = awaited
    this.#view.dispatch({ changes, selection: state.selection.map(changes, 1), userEvent: 'input.paste' })
    this.#arriving = null
    return true
  }

  destroy() {
    for (const text of this.#texts) text.editor = null
    if (this.#notePath !== null) left.push(...this.#texts)
  }
}

const awaitedTexts = ViewPlugin.fromClass(AwaitedTexts, { decorations: ({ decorations }) => decorations })

export const awaitedTextsExtension = awaitedTexts.extension

export interface AwaitedPlace {
  from: number
  /** What stands up to here is deleted. */
  to: number
  /** Shown in the place of the text until it comes, but never a part of the note. */
  label: string
  /** Changes a note that is not shown here any more. */
  editNote(path: string, change: (text: string) => string): Promise<unknown>
  /** The user has undone the command, and the text is not wanted any more. */
  onTakenBack?(): void
}

/**
 * Keeps a place for a text that comes later. The returned function puts the text there, wherever that is by then, also
 * when the user has gone on to another note and renamed this one; it throws when the note can't be changed.
 */
export function awaitText(view: EditorView, place: AwaitedPlace) {
  const { editNote } = place
  const awaited = view.plugin(awaitedTexts)!.add(place)
  const endFollowing = findAppBridge()?.onFileRenamed?.(({ oldPath, newPath }) => {
    awaited.notePath &&= pathAfterMove(awaited.notePath, oldPath, newPath)
  })
  async function editLeftNote(text: string): Promise<void> {
    const { notePath } = awaited
    if (!text || notePath === null) return
    try {
      await editNote(notePath, (note) => {
        const at = placeIn(awaited, note)
        return note.slice(0, at) + text + note.slice(at)
      })
    } catch (error) {
      if (awaited.notePath === notePath) throw error
      // It was renamed just then.
      await editLeftNote(text)
    }
  }
  return async (text: string): Promise<void> => {
    try {
      if (awaited.editor?.insert(awaited, text)) return
      left = left.filter((one) => one !== awaited)
      await editLeftNote(text)
    } finally {
      endFollowing?.()
    }
  }
}
