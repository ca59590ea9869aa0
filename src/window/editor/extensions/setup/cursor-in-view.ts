import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view'

/** The text fades out at the edges of the page. */
const FADE = 28
/** As the style sheet has it for what scrolls by itself. */
const SCROLL_PADDING = 56
/** So long after a key, what it has brought into view may still get its height. */
const SETTLING = 2000
/** What a press has opened may push the cursor away. */
const AFTER_PRESS = 500

/** As the cursor stands on the page. */
interface Place {
  scrollTop: number
  top: number
  bottom: number
  pageHeight: number
  isSeen: boolean
}

/** Null far away from what is drawn. */
function placeOfCursor(view: EditorView): Place | null {
  const page = view.scrollDOM.getBoundingClientRect()
  const cursor = view.coordsAtPos(view.state.selection.main.head)
  if (!cursor) return null
  const [top, bottom] = [cursor.top - page.top, cursor.bottom - page.top]
  const isSeen = top >= FADE && bottom <= page.height - FADE
  return { scrollTop: view.scrollDOM.scrollTop, top, bottom, pageHeight: page.height, isSeen }
}

/**
 * Pictures and embedded notes get their height once they are loaded, and push the text below them down. Where somebody
 * writes, the cursor must not leave the page for that.
 */
class CursorInView {
  #before: Place | null = null
  #isMoved = true
  #movedAt = -Infinity
  #touchedAt = -Infinity
  readonly #listeners = new AbortController()

  constructor(view: EditorView) {
    this.#look(view)
    const touch = () => {
      this.#touchedAt = performance.now()
      this.#movedAt = -Infinity
    }
    for (const sign of ['pointerdown', 'wheel'])
      view.scrollDOM.addEventListener(sign, touch, { passive: true, signal: this.#listeners.signal })
    view.scrollDOM.addEventListener('scroll', () => this.#look(view), { signal: this.#listeners.signal })
  }

  update({ view, heightChanged, selectionSet, docChanged, focusChanged, transactions }: ViewUpdate) {
    if (selectionSet || docChanged) this.#isMoved = true
    if (transactions.some(({ scrollIntoView }) => scrollIntoView)) this.#movedAt = performance.now()
    if (heightChanged || selectionSet || docChanged || focusChanged) this.#look(view)
  }

  #look(view: EditorView) {
    view.requestMeasure({ key: this, read: placeOfCursor, write: (place) => this.#follow(view, place) })
  }

  #follow({ scrollDOM, hasFocus }: EditorView, place: Place | null) {
    const [before, isMoved] = [this.#before, this.#isMoved]
    this.#before = place
    this.#isMoved = false
    // The editor itself scrolls to where the cursor goes.
    if (isMoved || !hasFocus || !place || place.isSeen) return
    if (performance.now() - this.#movedAt < SETTLING) {
      const lowest = place.pageHeight - SCROLL_PADDING
      scrollDOM.scrollTop += place.bottom > lowest ? place.bottom - lowest : place.top - SCROLL_PADDING
      return
    }
    // Whoever scrolls away means to.
    const hasScrolled = Math.abs(place.scrollTop - (before?.scrollTop ?? 0)) > 1
    if (before?.isSeen && !hasScrolled && performance.now() - this.#touchedAt > AFTER_PRESS)
      scrollDOM.scrollTop += place.top - before.top
  }

  destroy() {
    this.#listeners.abort()
  }
}

export const cursorInView = ViewPlugin.fromClass(CursorInView)
