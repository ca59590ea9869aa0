import { StateEffect, StateField, type EditorState, type Transaction } from '@codemirror/state'
import { ViewPlugin, type DecorationSet, type EditorView, type ViewUpdate } from '@codemirror/view'
import { isModifier } from '#shared/shortcut-key.ts'

export const setLivePreviewHold = StateEffect.define<boolean>()

const holdField = StateField.define<boolean>({
  create: () => false,
  update(held, transaction) {
    for (const effect of transaction.effects) if (effect.is(setLivePreviewHold)) held = effect.value
    return held
  },
})

/** While held, decoration layers only map what they have through the changes. */
export const isLivePreviewHeld = (state: EditorState) => state.field(holdField, false) ?? false

/** A reason for every decoration layer to rebuild. */
export const releasesLivePreviewHold = (transactions: readonly Transaction[]) =>
  transactions.some((transaction) =>
    transaction.effects.some((effect) => effect.is(setLivePreviewHold) && !effect.value),
  )

/**
 * Moves a plugin's decorations along with an edit, without those that a line break has come into. The editor refuses to
 * draw these, and would read the old text on the screen back as if the user had typed it.
 */
export function mapHeld(decorations: DecorationSet, { changes, state }: ViewUpdate): DecorationSet {
  let mapped = decorations.map(changes)
  changes.iterChangedRanges((_fromA, _toA, filterFrom, filterTo) => {
    mapped = mapped.update({ filterFrom, filterTo, filter: (from, to) => to <= state.doc.lineAt(from).to })
  })
  return mapped
}

const releaseDelay = 50

/** No hand is so steady that a click never moves by a few pixels. */
const SLIP_PX = 6

/** Nothing may move under the pointer while it selects, nor under an input method while it composes. */
class HoldDriver {
  readonly #view: EditorView
  readonly #listeners = new AbortController()
  #pointerDown = false
  #press: { at: MouseEvent; element: Element; top: number } | null = null
  #composing = false
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(view: EditorView) {
    this.#view = view
    const document = view.dom.ownerDocument
    const listen = (target: EventTarget, type: string, listener: (event: Event) => void) =>
      target.addEventListener(type, listener, { capture: true, signal: this.#listeners.signal })

    listen(view.scrollDOM, 'mousedown', (event) => {
      if ((event as MouseEvent).button !== 0 || !this.#isOwn(event)) return
      this.#pointerDown = true
      const element = event.target as Element
      this.#press = { at: event as MouseEvent, element, top: element.getBoundingClientRect().top }
      this.#hold()
    })
    listen(document, 'mousemove', (event) => {
      if (this.#pointerDown && this.#isSlip(event as MouseEvent)) event.stopPropagation()
    })
    // What is typed belongs to the text at the cursor, which may still be drawn as a picture or formula.
    listen(view.contentDOM, 'keydown', (event) => {
      if (!this.#isOwn(event) || this.#composing || isModifier(event as KeyboardEvent)) return
      this.#pointerDown = false
      this.#releaseNow()
    })
    listen(view.contentDOM, 'compositionstart', (event) => {
      if (!this.#isOwn(event)) return
      this.#composing = true
      this.#hold()
    })
    listen(view.contentDOM, 'compositionend', (event) => {
      if (!this.#isOwn(event)) return
      this.#composing = false
      this.#release()
    })
    for (const type of ['mouseup', 'dragend', 'drop']) {
      listen(document, type, () => {
        this.#pointerDown = false
        this.#release()
      })
    }
    listen(document.defaultView ?? window, 'blur', (event) => {
      if (event.target !== event.currentTarget) return
      this.#pointerDown = false
      this.#composing = false
      this.#release()
    })
  }

  /** Embedded notes carry editors of their own. */
  #isOwn(event: Event): boolean {
    return event.target instanceof Element && event.target.closest('.cm-editor') === this.#view.dom
  }

  /**
   * A picture that loads during a click moves the text away from the pointer. What lies between would be selected, and
   * replaced by the next letter.
   */
  #isSlip({ clientX, clientY }: MouseEvent): boolean {
    if (!this.#press) return false
    const { at, element, top } = this.#press
    const isNear = Math.hypot(clientX - at.clientX, clientY - at.clientY) < SLIP_PX
    return isNear && element.getBoundingClientRect().top !== top
  }

  #hold() {
    clearTimeout(this.#timer)
    if (!isLivePreviewHeld(this.#view.state)) this.#view.dispatch({ effects: setLivePreviewHold.of(true) })
  }

  #release() {
    clearTimeout(this.#timer)
    if (!this.#pointerDown && !this.#composing) this.#timer = setTimeout(() => this.#releaseNow(), releaseDelay)
  }

  #releaseNow() {
    clearTimeout(this.#timer)
    if (isLivePreviewHeld(this.#view.state)) this.#view.dispatch({ effects: setLivePreviewHold.of(false) })
  }

  destroy() {
    clearTimeout(this.#timer)
    this.#listeners.abort()
  }
}

export const livePreviewHold = [holdField, ViewPlugin.fromClass(HoldDriver)]
