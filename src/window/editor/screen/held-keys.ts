import { Prec, type Extension } from '@codemirror/state'
import { EditorView, runScopeHandlers } from '@codemirror/view'
import { shortcutKeyOf } from '#shared/shortcut-key.ts'

const modifiers = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'])
const isCommand = (event: KeyboardEvent) => (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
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
    if (modifiers.has(event.key) || (isCommand(event) && !isTravel(event))) return false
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
    for (const event of events) if (!runScopeHandlers(view, event, 'editor')) type(view, event)
  }
}

function type(view: EditorView, event: KeyboardEvent) {
  if (isCommand(event) || [...event.key].length !== 1) return
  const { from, to } = view.state.selection.main
  const insert = () =>
    view.state.update(view.state.replaceSelection(event.key), { userEvent: 'input.type', scrollIntoView: true })
  const isHandled = view.state
    .facet(EditorView.inputHandler)
    .some((handle) => handle(view, from, to, event.key, insert))
  if (!isHandled) view.dispatch(insert())
}
