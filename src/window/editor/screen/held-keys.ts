import { Prec, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { isCommandPress, isModifier, shortcutKeyOf } from '#shared/shortcut-key.ts'

/** Other commands may be for the window. */
const isTravel = (event: KeyboardEvent) => /^[yz]$/.test(shortcutKeyOf(event))

/** Keys pressed while a note is being read, or its file gets another name or place: they count once that is done. */
export class HeldKeys {
  #events: KeyboardEvent[] = []

  /** For an editor that can't be written in for a moment: it keeps the focus and takes the keys. */
  readonly extension: Extension = [EditorView.contentAttributes.of({ tabindex: '0' }), this.when(() => true)]

  when(isHeld: () => boolean): Extension {
    return Prec.highest(EditorView.domEventHandlers({ keydown: (event) => isHeld() && this.#take(event) }))
  }

  #take(event: KeyboardEvent): boolean {
    if (isModifier(event) || (isCommandPress(event) && !isTravel(event))) return false
    this.#events.push(event)
    return true
  }

  /** They were meant for a note that is gone. */
  drop() {
    this.#events = []
  }

  replay(view: EditorView) {
    const events = this.#events
    this.drop()
    // Whoever only reads the note typed into nothing.
    if (view.state.readOnly) return
    // Through the page, where those after an Enter that waits for its list wait, too.
    for (const event of events) view.contentDOM.dispatchEvent(new KeyboardEvent('keydown', event))
  }
}
