import { EditorView } from '@codemirror/view'
import { holdKeysIn } from '#core/registry/typed-ahead.ts'
import { editorPanelsStore, type EditorFocusOptions } from '#core/workspace/index.ts'
import { frontMatterOf } from '#shared/markdown/index.ts'
import { getDocText } from '../dialect/index.ts'
import { findAnchorLine } from '../extensions/links-and-menus/index.ts'
import { awaitedPlace } from './linked-notes.ts'
import type { MarkdownEditor } from './markdown-editor.ts'

function placeCursor({ view }: MarkdownEditor, { findLine, goesOn }: EditorFocusOptions) {
  if (!findLine && !goesOn) return
  const { doc, selection } = view.state
  const text = getDocText(doc)
  const line = findLine?.(text) ?? null
  if (line !== null && line <= doc.lines) {
    const { from } = doc.line(line)
    view.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: 'center' }) })
  } else if (goesOn && selection.main.head <= frontMatterOf(text).length)
    view.dispatch({ selection: { anchor: doc.length }, scrollIntoView: true })
}

/** Answers other screens that ask for the focus, or for a line of the note. */
export function followRequests(editor: MarkdownEditor): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  let endHold = () => {}
  function answer() {
    const { pendingScrollLine, pendingEditorFocus, setPendingScrollLine, consumeEditorFocus } =
      editorPanelsStore.getState()
    const { state, path } = editor.shown.getState()
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    endHold()
    const isAsked = pendingEditorFocus?.tabId === editor.tabId && pendingEditorFocus.path === editor.wantedPath
    const asked = isAsked ? pendingEditorFocus : null
    // These notes have no text to wait for.
    if (asked && (state === 'locked' || state === 'unreadable')) consumeEditorFocus(asked.requestId)
    if (state !== 'loaded') return
    const { place } = awaitedPlace.getState()
    if (place?.path === path) {
      awaitedPlace.setState({ place: null })
      const line = findAnchorLine(editor.view.state, place.anchor)
      if (line !== null) editor.scrollToLine(line, 'heading')
    }
    if (pendingScrollLine !== null) {
      // What is typed already is for this line.
      holdKeysIn(editor.view.contentDOM, new Promise<void>((resolve) => (endHold = resolve)))
      timer = setTimeout(() => {
        editor.scrollToLine(pendingScrollLine, 'pending line')
        setPendingScrollLine(null)
      }, 100)
    }
    if (!asked) return
    // A dialog that is closing gives the focus back to what had it before, and only then the note can take it.
    frame = requestAnimationFrame(() => {
      const dialog = document.activeElement?.closest('[role="dialog"]')
      placeCursor(editor, asked)
      if (!dialog || asked.dialogs?.includes(dialog)) editor.view.focus()
      consumeEditorFocus(asked.requestId)
    })
  }
  const removers = [editorPanelsStore.subscribe(answer), awaitedPlace.subscribe(answer), editor.shown.subscribe(answer)]
  answer()
  return () => {
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    endHold()
    for (const remove of removers) remove()
  }
}
