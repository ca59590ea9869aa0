import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view'

/** In pixels. The text fades out at the edges of the page. */
const FADE = 28
/** The same distance that the style sheet sets for elements scrolled into view. */
const SCROLL_PADDING = 56
/** In milliseconds. After a key has moved the cursor, pictures near it may still get their height for this long. */
const SETTLING = 2000
/**
 * In milliseconds. For this long after a click, the cursor may leave the page, since the click may have opened
 * something above it.
 */
const AFTER_PRESS = 500

/** The cursor's position on the page. */
interface Place {
  scrollTop: number
  top: number
  bottom: number
  pageHeight: number
  isSeen: boolean
}

/** Returns null if the cursor is far from the drawn part of the note. */
function placeOfCursor(view: EditorView): Place | null {
  const page = view.scrollDOM.getBoundingClientRect()
  const cursor = view.coordsAtPos(view.state.selection.main.head)
  if (!cursor) return null
  const [top, bottom] = [cursor.top - page.top, cursor.bottom - page.top]
  const isSeen = top >= FADE && bottom <= page.height - FADE
  return { scrollTop: view.scrollDOM.scrollTop, top, bottom, pageHeight: page.height, isSeen }
}

/**
 * Keeps the cursor on the page while the user writes. Pictures and embedded notes get their height only once they are
 * loaded, and then push the text below them down.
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
    // The editor itself scrolls to a cursor that has moved.
    if (isMoved || !hasFocus || !place || place.isSeen) return
    if (performance.now() - this.#movedAt < SETTLING) {
      const lowest = place.pageHeight - SCROLL_PADDING
      scrollDOM.scrollTop += place.bottom > lowest ? place.bottom - lowest : place.top - SCROLL_PADDING
      return
    }
    // If the user has scrolled, the cursor may leave the page.
    const hasScrolled = Math.abs(place.scrollTop - (before?.scrollTop ?? 0)) > 1
    if (before?.isSeen && !hasScrolled && performance.now() - this.#touchedAt > AFTER_PRESS)
      scrollDOM.scrollTop += place.top - before.top
  }

  destroy() {
    this.#listeners.abort()
  }
}

export const cursorInView = ViewPlugin.fromClass(CursorInView)
