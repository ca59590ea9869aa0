import { Annotation, EditorState, Transaction } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { followLinks } from '../extensions/follow-links.ts'
import { lineEnds, noteExtensions } from '../extensions/note-extensions.ts'
import { changeBetween } from '../session/change-between.ts'
import { forgetClosedNotes, openNoteSession, type OpenNote } from '../session/sessions.ts'

export interface NoteViewPorts {
  onText(text: () => string): void
  openLink(target: string, beside: boolean): void
}

/** Marks a change that came from the disk: it needs no saving. */
const fromDisk = Annotation.define<boolean>()

/** One editor view that shows one note after another. */
export class NoteView {
  #view: EditorView
  #ports: NoteViewPorts
  #note: OpenNote | null = null
  #wanted: string | null = null

  constructor(parent: HTMLElement, ports: NoteViewPorts) {
    this.#ports = ports
    this.#view = new EditorView({ parent })
  }

  /** Fails when the note can't be read. */
  async open(path: string) {
    this.#wanted = path
    // A renamed note stays as it is.
    if (this.#note?.session.path === path) return
    const note = await openNoteSession(path)
    if (this.#wanted !== path || this.#note === note) return
    this.leave()
    this.#note = note
    this.#view.setState(note.state ?? this.#stateFor(note))
    this.#view.scrollDOM.scrollTop = note.scrolled
    note.show = (text, asEdit) => this.#show(text, asEdit)
    this.#ports.onText(() => note.session.text)
    const writing = document.activeElement?.matches('input, textarea, [role="tree"]')
    if (!writing) this.#view.focus()
  }

  focus() {
    this.#view.focus()
  }

  leave() {
    const note = this.#note
    if (!note) return
    this.#note = null
    note.state = this.#view.state
    note.scrolled = this.#view.scrollDOM.scrollTop
    note.show = undefined
    void note.session.flush().then(forgetClosedNotes)
  }

  destroy() {
    this.#wanted = null
    this.leave()
    this.#view.destroy()
  }

  #stateFor(note: OpenNote): EditorState {
    const { text } = note.session
    const listener = EditorView.updateListener.of((update) => {
      if (!update.docChanged) return
      const read = () => update.state.sliceDoc()
      if (!update.transactions.some((transaction) => transaction.annotation(fromDisk))) note.session.edited(read)
      this.#ports.onText(read)
    })
    const links = followLinks((target, beside) => this.#ports.openLink(target, beside))
    return EditorState.create({ doc: text, extensions: [lineEnds(text), noteExtensions, links, listener] })
  }

  #show(text: string, asEdit: boolean) {
    const { state } = this.#view
    // Positions count a line end as one sign, however the file writes it.
    const lines = state.toText(text).toString()
    const changes = changeBetween(state.doc.toString(), lines)
    this.#view.dispatch({ changes, annotations: asEdit ? [] : [fromDisk.of(true), Transaction.addToHistory.of(false)] })
  }
}
